import { expect, it } from "vitest";
import { hasNamedArgValue, splitCommandLine } from "./command-line";

it.each([
  ['npx -y "my server"', ["npx", "-y", "my server"]],
  ['a"b c"d', ["ab cd"]],
  [" C:\\tools\\run.exe  '--name=it is' \"\" ", ["C:\\tools\\run.exe", "--name=it is", ""]],
  ["a|b", null],
  ["a; b", null],
  ["a > b", null],
  ['echo "x', null],
  ["it's", null],
  ['"" a', null],
  [" \t ", null],
])("splits %j into %j", (line, words) => {
  const transport = splitCommandLine(line);
  expect(transport && [transport.command, ...(transport.args ?? [])]).toEqual(words);
});

it("takes what stands before the program for its variables", () => {
  expect(splitCommandLine('LEVEL=1 NAME="my server" npx A=b')).toEqual({
    type: "stdio",
    command: "npx",
    args: ["A=b"],
    env: { LEVEL: "1", NAME: "my server" },
  });
  expect(splitCommandLine("LEVEL=1")).toBeNull();
});

it.each([
  ["run --api-key=abc", true],
  ["run --token abc", true],
  ["run --password=", true],
  ["run --token --verbose", false],
  ["run --token -v", false],
  ["run --token", false],
  ["run --key abc", false],
  ["run --key 8f3a9c2b7d6e", true],
  ["run -k 8f3a9c2b7d6e", true],
  ["run --key ./server1.pem -k", false],
  ["API_KEY=abc run", true],
  ["docker run -e GITHUB_TOKEN=abc image", true],
  ["docker run -e GITHUB_TOKEN -e LANG=en image", false],
  ["run", false],
])("finds a secret in the arguments of %j: %s", (line, found) => {
  const transport = splitCommandLine(line);
  expect(transport && hasNamedArgValue(transport)).toBe(found);
});
