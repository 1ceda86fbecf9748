/*
 * Feeds sample output to the progress reader and the terminal renderer, and compares what they
 * tell.
 */
import { expect, it } from "vitest";
import { installOutputProgress } from "./install-progress";
import { renderTerminalText } from "./terminal-text";

// Progress is told only when it rises, as a whole number: 40 after 45 is dropped, and 99.6 becomes
// 100.
it.each([
  ["a bar that grows", ["#### 10%\r", "######## 45%\r", "#### 40%\r", "██████ 99.6%\n"], [10, 45, 100]],
  ["a bar in pieces", ["####", "#### 4", "5%"], [4, 45].slice(1)],
  ["sizes", ["  ██▒▒ 12.5 MB / 100 MB\r", "1 GB/1024MB"], [13, 100]],
  ["a bar too long for a line", [`${"#".repeat(2000)} 70%`], [70]],
  ["more than all", ["#### 100.5%", "\n### 3 MB / 2 MB"], []],
  ["words", ["Installed 45%\n", "50%\n", `${"x".repeat(600)}\r1 MB / 2 MB of it\n`], []],
])("reads from an installer's output %s", (_name, chunks, expected) => {
  const told: number[] = [];
  const read = installOutputProgress((percent) => told.push(percent));
  for (const chunk of chunks) read(chunk, "stdout");
  expect(told).toEqual(expected);
});

// In the overwritten line, \r goes back to the start, 67 replaces 12, two backspaces return to the
// 6, and 8 replaces it: 87345.
it.each([
  ["a list drawn anew", "Pick\n● A\n○ B\n\x1b[2A\x1b[2K○ A\n\x1b[2K● B\n", "Pick\n○ A\n● B"],
  ["an overwritten line", "12345\r67\b\b8", "87345"],
  ["what is behind the cursor removed", "one\ntwo\nthree\x1b[2A\x1b[2G\x1b[J", "o"],
  ["colours and jumps to the right", "\x1b[31mred\x1b[0m\x1b[3Cx", "red   x"],
])("shows of a terminal %s", (_name, text, shown) => {
  expect(renderTerminalText(text)).toBe(shown);
});
