import { readFileSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { homedir, hostname } from "node:os";
import { join } from "node:path";

/** What is read and written here of the windows that an X server shows. */
export interface XServer {
  /** The window around all others. */
  readonly root: number;
  atom(name: string): Promise<number>;
  read(window: number, property: number): Promise<Buffer>;
  /** A text, or numbers. */
  write(window: number, property: number, type: number, value: string | readonly number[]): void;
  children(window: number): Promise<readonly number[]>;
  /** What shows until its program has drawn something; a colour is 0xrrggbb. */
  setBackground(window: number, color: number): void;
  /** Lays a colour over all that a window shows, until what this gives is called. */
  cover(window: number, color: number): () => void;
  followChildren(window: number): void;
  followProperties(window: number): void;
}

export type XEvent =
  | { readonly name: "created"; readonly window: number }
  | { readonly name: "changed"; readonly window: number; readonly property: number };

/** As the protocol numbers them. */
const REQUESTS = {
  CreateWindow: 1,
  ChangeWindowAttributes: 2,
  DestroyWindow: 4,
  MapWindow: 8,
  QueryTree: 15,
  InternAtom: 16,
  ChangeProperty: 18,
  GetProperty: 20,
};
const CREATED = 16;
const CHANGED = 28;
const BACKGROUND = 0x2;
const OPAQUE = 0xff000000;
/** Larger than any screen. */
const COVER = 0x4000;
const EVENT_MASK = 0x800;
const SUBSTRUCTURE = 0x80000;
const PROPERTIES = 0x400000;

const COOKIE = "MIT-MAGIC-COOKIE-1";
const LOCAL = 256;
const ANYWHERE = 65535;

/**
 * Speaks with the person's own X server. The library that the computer-use driver has for it takes 30 ms to load, and this
 * happens while the person waits for Mivo.
 */
export async function openXServer(
  env: NodeJS.ProcessEnv,
  onEvent: (event: XEvent) => void,
): Promise<XServer> {
  const [, display] = /^(?:unix)?:(\d+)/.exec(env.DISPLAY ?? "") ?? [];
  if (display === undefined) throw new Error("There is no X server on this computer");
  const socket = connect(`/tmp/.X11-unix/X${display}`);
  const cookie = findCookie(env, display);
  const proof = Buffer.from(cookie.length > 0 ? COOKIE : "");
  const hello = Buffer.from([0x6c, 0, 11, 0, 0, 0, proof.length, 0, cookie.length, 0, 0, 0]);
  socket.write(Buffer.concat([hello, padded(proof), padded(cookie)]));

  const waiting = new Map<number, (reply: Buffer | null) => void>();
  let sent = 0;
  const [root, firstId] = await new Promise<[root: number, firstId: number]>((resolve, reject) => {
    socket
      .once("error", reject)
      .once("close", () => reject(new Error("The X server has closed the connection")));
    readAnswers(socket, resolve, reject, (answer) => {
      const kind = answer.readUInt8(0) & 0x7f;
      if (kind <= 1) {
        const number = answer.readUInt16LE(2);
        waiting.get(number)?.(kind === 1 ? answer : null);
        waiting.delete(number);
      } else if (kind === CREATED) onEvent({ name: "created", window: answer.readUInt32LE(8) });
      else if (kind === CHANGED)
        onEvent({ name: "changed", window: answer.readUInt32LE(4), property: answer.readUInt32LE(8) });
    });
  });
  // Mivo outlives the server only for a moment.
  socket.on("error", () => {}).unref();

  const tell = (request: keyof typeof REQUESTS, ...parts: readonly Buffer[]) => {
    const body = padded(Buffer.concat(parts));
    const head = Buffer.from([REQUESTS[request], 0, 0, 0]);
    head.writeUInt16LE(1 + body.length / 4, 2);
    socket.write(Buffer.concat([head, body]));
    sent = (sent + 1) & 0xffff;
  };
  const ask = (...request: Parameters<typeof tell>) =>
    new Promise<Buffer>((resolve, reject) => {
      tell(...request);
      waiting.set(sent, (reply) => (reply ? resolve(reply) : reject(new Error("The window is gone"))));
    });
  let created = 0;
  const follow = (window: number, events: number) =>
    tell("ChangeWindowAttributes", words(window, EVENT_MASK, events));

  return {
    root,
    async atom(name) {
      return (await ask("InternAtom", words(name.length), Buffer.from(name))).readUInt32LE(8);
    },
    async read(window, property) {
      const reply = await ask("GetProperty", words(window, property, 0, 0, 1000));
      return reply.subarray(32, 32 + reply.readUInt32LE(16) * (reply.readUInt8(1) / 8));
    },
    write(window, property, type, value) {
      const [bits, data] = typeof value === "string" ? [8, Buffer.from(value)] : [32, words(...value)];
      tell("ChangeProperty", words(window, property, type, bits, data.length / (bits / 8)), data);
    },
    async children(window) {
      const reply = await ask("QueryTree", words(window));
      return Array.from({ length: reply.readUInt16LE(16) }, (_, index) => reply.readUInt32LE(32 + index * 4));
    },
    setBackground: (window, color) =>
      tell("ChangeWindowAttributes", words(window, BACKGROUND, OPAQUE + color)),
    cover(window, color) {
      const id = firstId + created;
      created += 1;
      const place = Buffer.from(Uint16Array.of(0, 0, COVER, COVER, 0, 0).buffer);
      tell("CreateWindow", words(id, window), place, words(0, BACKGROUND, OPAQUE + color));
      tell("MapWindow", words(id));
      return () => tell("DestroyWindow", words(id));
    },
    followChildren: (window) => follow(window, SUBSTRUCTURE),
    followProperties: (window) => follow(window, PROPERTIES),
  };
}

const words = (...values: readonly number[]) => Buffer.from(Uint32Array.from(values).buffer);

const padded = (data: Buffer) => Buffer.concat([data, Buffer.alloc(-data.length & 3)]);

/** Cuts what comes into the server's answers. The first one is its welcome. */
function readAnswers(
  socket: Socket,
  welcome: (start: [root: number, firstId: number]) => void,
  refuse: (error: Error) => void,
  onAnswer: (answer: Buffer) => void,
): void {
  let rest = Buffer.alloc(0);
  let isWelcome = false;
  const take = (length: number) => {
    if (rest.length < length) return null;
    const taken = rest.subarray(0, length);
    rest = rest.subarray(length);
    return taken;
  };
  socket.on("data", (data: Buffer) => {
    rest = Buffer.concat([rest, data]);
    if (!isWelcome) {
      const answer = rest.length >= 8 && take(8 + rest.readUInt16LE(6) * 4);
      if (!answer) return;
      if (answer[0] !== 1) return refuse(new Error("The X server refuses Mivo"));
      isWelcome = true;
      // Behind the maker's name and the formats of pictures.
      const formats = 40 + ((answer.readUInt16LE(24) + 3) & ~3);
      welcome([answer.readUInt32LE(formats + answer.readUInt8(29) * 8), answer.readUInt32LE(12)]);
    }
    while (rest.length >= 32) {
      const answer = take(32 + (rest[0] === 1 ? rest.readUInt32LE(4) * 4 : 0));
      if (!answer) return;
      onAnswer(answer);
    }
  });
}

/** What proves to the server that this is the person; empty where it wants no proof. */
function findCookie(env: NodeJS.ProcessEnv, display: string): Buffer {
  try {
    const file = readFileSync(env.XAUTHORITY || join(homedir(), ".Xauthority"));
    let at = 0;
    const field = () => {
      const start = at + 2;
      at = start + file.readUInt16BE(at);
      return file.subarray(start, at);
    };
    while (at < file.length) {
      const family = file.readUInt16BE(at);
      at += 2;
      const [address, number, name, cookie] = [field(), field(), field(), field()];
      const isHere = family === ANYWHERE || (family === LOCAL && String(address) === hostname());
      if (isHere && ["", display].includes(String(number)) && String(name) === COOKIE) return cookie;
    }
  } catch {
    // There is no such file, or it ends early.
  }
  return Buffer.alloc(0);
}
