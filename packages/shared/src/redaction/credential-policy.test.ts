import { expect, it } from "vitest";
import {
  isCredentialEnvironmentValue,
  scrubEnvironmentAssignments,
  scrubEnvironmentContainer,
  scrubRelativeUrlQueries,
} from "./credential-policy";

it.each<[name: string, value: string, isCredential: boolean]>([
  ["API_TOKEN", "x7f9-22ab", true],
  ["API_TOKEN", '"x7f9-22ab"', true],
  ["API_TOKEN", "x7f9-22", false],
  ["API_TOKEN", "not set yet", false],
  ["API_TOKEN", "0x12345678", false],
  ["API_TOKEN", "/run/secrets/token", false],
  ["SESSION_URL", "https://example.org/x", false],
  ["SESSION_URL", "https://ana:x@example.org/x", true],
  ["BASIC_AUTH", "ana:x7f9-22ab", true],
  ["LANGUAGE", "x7f9-22ab", false],
  ["TOKEN_PROVIDER", "x7f9-22ab", false],
  ["PWD", "x7f9-22ab", false],
])("tells whether %s=%s is a credential: %s", (name, value, isCredential) => {
  expect(isCredentialEnvironmentValue(name, value)).toBe(isCredential);
});

it.each<[text: string, scrubbed: string]>([
  ["HOME=/home/me", "HOME=/home/me"],
  ["HOME='~/x'", "HOME='~/x'"],
  ["HOME = /home/me", "HOME=*"],
  ['HOME="/home/$USER"', "HOME=*"],
  ["HOST=//ana@box/share", "HOST=*"],
  ["API_TOKEN=/tmp/x", "API_TOKEN=*"],
  ["ERROR: disk full", "ERROR=* full"],
  ["aFOO=1 ?FOO=1 C:\\x", "aFOO=1 ?FOO=1 C:\\x"],
])("keeps only plain paths of %s", (text, scrubbed) => {
  expect(scrubEnvironmentAssignments(text, "*", true)).toBe(scrubbed);
});

it("keeps the selectors of an environment", () => {
  const scrub = (value: unknown) => scrubEnvironmentContainer("env", value, (name) => name, String);
  expect(scrub({ LLM_PROVIDER: "x", SOME_KEY: "y" })).toEqual({ LLM_PROVIDER: "x", SOME_KEY: "‹secret›" });
  expect(scrub("SOME_KEY=y")).toBe("‹secret›");
  expect(scrubEnvironmentContainer("environ", {}, String, String)).toBeUndefined();
});

it("finds the queries that a plain pattern finds, which takes the square of the time", () => {
  const plain = /(^|[\s("'=])([^\s"'<>?#:=]*\?)([^\s"'<>#]*)/g;
  const pieces = ["a", "/b", "?", "(", " ", '"', "=", "x=1", "&", ":", "#", "<", "\n", "%20", "$", "{", "}"];
  let seed = 1;
  const next = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % limit;
  };
  for (let round = 0; round < 20_000; round++) {
    const text = Array.from({ length: 2 + next(9) }, () => pieces[next(pieces.length)]).join("");
    const expected = text.replace(plain, (match) => scrubRelativeUrlQueries(match, "*"));
    expect(scrubRelativeUrlQueries(text, "*")).toBe(expected);
  }
});
