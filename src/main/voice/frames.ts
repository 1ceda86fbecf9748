import { VOICE_CONTROL_LIMIT } from "./protocol";

const LINE_FEED = 10;
const LENGTH_BYTES = 4;
const MAX_FRAME_BYTES = 1920;

/** A line says something by itself, or announces the frame that follows it. */
type ControlLine<Control, Announced> = { readonly control: Control } | { readonly audio: Announced };

/** Reads the engine's output, which may be split anywhere. What goes wrong fails the call that brought it. */
export function parseVoiceFrames<Control, Announced>(
  readLine: (line: string) => ControlLine<Control, Announced>,
  takeControl: (control: Control) => void,
  takeAudio: (announced: Announced, pcm: Uint8Array) => void,
): (chunk: Uint8Array) => void {
  let rest: Buffer = Buffer.alloc(0);
  /** So much of the rest is known to hold no end of a line. */
  let searched = 0;
  let announced: { readonly audio: Announced } | null = null;

  return (chunk) => {
    const data = Buffer.concat([rest, chunk]);
    let at = 0;
    while (at < data.length) {
      if (announced) {
        if (data.length - at < LENGTH_BYTES) break;
        const length = data.readUInt32LE(at);
        if (length < 2 || length > MAX_FRAME_BYTES || length % 2 !== 0)
          throw new Error("Invalid voice frame size");
        const start = at + LENGTH_BYTES;
        if (data.length < start + length) break;
        const { audio } = announced;
        announced = null;
        at = start + length;
        takeAudio(audio, Uint8Array.from(data.subarray(start, at)));
        continue;
      }
      const end = data.indexOf(LINE_FEED, at + searched);
      searched = 0;
      if ((end < 0 ? data.length : end) - at >= VOICE_CONTROL_LIMIT)
        throw new Error("Voice control limit exceeded");
      if (end < 0) {
        searched = data.length - at;
        break;
      }
      const line = data.toString("utf8", at, end);
      at = end + 1;
      if (line.trim() === "") continue;
      const read = readLine(line);
      if ("audio" in read) announced = read;
      else takeControl(read.control);
    }
    rest = data.subarray(at);
  };
}
