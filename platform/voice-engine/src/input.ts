const LINE_FEED = 10;
const LENGTH_BYTES = 4;
const NO_SOUND = new Uint8Array();

/** Reads what Mivo writes: lines of JSON, some of them followed by a frame of sound. */
export function readInput(
  take: (message: { readonly version?: unknown; readonly type?: unknown }, pcm: Uint8Array) => void,
): (chunk: Buffer) => void {
  let rest: Buffer = Buffer.alloc(0);
  return (chunk) => {
    rest = Buffer.concat([rest, chunk]);
    for (let end = rest.indexOf(LINE_FEED); end >= 0; end = rest.indexOf(LINE_FEED)) {
      const message = JSON.parse(rest.toString("utf8", 0, end));
      let next = end + 1;
      let pcm = NO_SOUND;
      if (message.type === "webrtc_reply_pcm") {
        const start = next + LENGTH_BYTES;
        if (rest.length < start) return;
        next = start + rest.readUInt32LE(start - LENGTH_BYTES);
        if (rest.length < next) return;
        pcm = Uint8Array.from(rest.subarray(start, next));
      }
      rest = rest.subarray(next);
      take(message, pcm);
    }
  };
}
