/*
 * Feeds the parser the same bytes cut in different places and expects the same controls and audio
 * in the same order, then makes it refuse bad frame lengths and an endless line. Both callbacks
 * write to one list, so the order between them is checked too.
 */
import { expect, it } from "vitest";
import { parseVoiceFrames } from "./frames";
import { VOICE_CONTROL_LIMIT } from "./protocol";

const line = (text: string) => Buffer.from(`${text}\n`);
/**
 * The length can differ from the real one, so a prefix can announce a frame that does not follow.
 */
function frame(pcm: Buffer, length = pcm.length): Buffer {
  const size = Buffer.alloc(4);
  size.writeUInt32LE(length);
  return Buffer.concat([size, pcm]);
}

function createParser() {
  const heard: string[] = [];
  const read = parseVoiceFrames<string, string>(
    (text) => (text.startsWith("audio") ? { audio: text } : { control: text }),
    (control) => heard.push(control),
    (audio, pcm) => heard.push(`${audio} ${Buffer.from(pcm).toString("hex")}`),
  );
  return { heard, read };
}

// The first frame holds line feeds and what looks like a line.
const OUTPUT = Buffer.concat([
  line("ready é"),
  line("  "),
  line("audio 0"),
  frame(Buffer.from("\n\ndone\n\n")),
  line("audio 1"),
  frame(Buffer.alloc(2)),
  line("done"),
]);
const HEARD = ["ready é", `audio 0 ${Buffer.from("\n\ndone\n\n").toString("hex")}`, "audio 1 0000", "done"];

it.each([1, 3, 7, OUTPUT.length])("reads lines and frames in pieces of %i bytes", (size) => {
  const { heard, read } = createParser();
  for (let at = 0; at < OUTPUT.length; at += size) read(OUTPUT.subarray(at, at + size));
  expect(heard).toEqual(HEARD);
});

// 0 is below the least size of 2, 1 and 3 are odd, and 1922 is even but above 1920. Two bytes
// follow, so 3 and 1922 must be refused before the parser waits for the rest.
it.each([0, 1, 3, 1922])("refuses a frame of %i bytes", (length) => {
  const { read } = createParser();
  expect(() => read(Buffer.concat([line("audio"), frame(Buffer.alloc(2), length)]))).toThrow(
    "Invalid voice frame size",
  );
});

it("gives up a line that does not end", () => {
  const { read } = createParser();
  // One byte below the limit may wait for its line feed; the next byte reaches the limit, which is
  // already too much.
  read(Buffer.alloc(VOICE_CONTROL_LIMIT - 1, "x"));
  expect(() => read(Buffer.from("x"))).toThrow("Voice control limit exceeded");
});
