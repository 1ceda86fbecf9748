import { expect, it } from "vitest";
import { classifyAptLine } from "./apt-lines";
import { createStderrTail, normalizeInstallStderr } from "./stderr-tail";

it.each([
  [
    "E: Sub-process /usr/bin/dpkg returned an error code (1)",
    "E: Sub-process ‹path› returned an error code (1)",
  ],
  ["Error: Sub-process /usr/bin/dpkg returned an error code (256)", undefined],
  ["Error: Unable to locate package mivo", "E: Unable to locate package ‹package›"],
  [
    "E: Could not get lock /var/lib/dpkg/lock-frontend. It is held by process 42 (apt of ada)",
    "E: Could not get lock ‹lock›. It is held by process ‹process›",
  ],
  [
    "E: Unable to acquire the dpkg frontend lock (/var/lib/dpkg/lock-frontend), is another process using it?",
    "E: Unable to acquire the dpkg frontend lock ‹lock›",
  ],
  [
    "dpkg: dependency problems prevent configuration of mivo:amd64:",
    "dpkg: dependency problems prevent configuration of ‹package›:",
  ],
  [
    "dpkg: error processing archive /home/ada lovelace/Mivo.deb (--unpack):",
    "dpkg: error processing archive ‹path› (--unpack):",
  ],
  [
    "E: Unmet dependencies. Try 'apt --fix-broken install' with no packages (or specify a solution).",
    "E: Unmet dependencies.",
  ],
  [
    "mivo : Depends: libc6 (>= 2.99) but it is not installable",
    "Depends: ‹package› but it is not installable",
  ],
  ["Could not open /home/ada/.netrc", undefined],
])("tells %s as %s, the same when read again", (line, canonical) => {
  expect(classifyAptLine(line)).toBe(canonical);
  if (canonical) expect(classifyAptLine(canonical)).toBe(canonical);
});

const [KNOWN, OTHER] = ["E: Unmet dependencies.", "E: Packages need to be removed but remove is disabled."];

it("keeps the last known lines, wherever the output was cut", () => {
  const tail = createStderrTail(classifyAptLine);
  const output = `\u001b[1m${KNOWN}\u001b[0m\r\n${KNOWN}\nsecret\n${"x".repeat(5000)}\n${OTHER}`;
  for (const piece of output.match(/[\s\S]{1,7}/g) ?? []) tail.add(piece);
  expect(tail.finish()).toEqual({ text: `${KNOWN} | ${OTHER}`, stderr_dropped_lines: 2 });

  const endless = createStderrTail(classifyAptLine);
  for (let count = 0; count < 1200; count++) endless.add(`line ${count}\n${KNOWN}\n${OTHER}\n`);
  const { text, stderr_dropped_lines } = endless.finish();
  expect(stderr_dropped_lines).toBe(999);
  expect(text.length).toBeLessThanOrEqual(300);
  expect(text.endsWith(OTHER)).toBe(true);
});

it("reads a tail again without letting anything new through", () => {
  const text = `‹dropped:5› | ${KNOWN} | my secret`;
  expect(normalizeInstallStderr(text, 3)).toEqual({ text: KNOWN, stderr_dropped_lines: 9 });
  expect([normalizeInstallStderr("", 0), normalizeInstallStderr(7, 3)]).toEqual([undefined, undefined]);
});
