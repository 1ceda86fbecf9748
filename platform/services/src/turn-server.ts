import { createHash, createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { createSocket, type RemoteInfo, type Socket } from "node:dgram";
import type { IceServers } from "@mivo/shared/phone/protocol";

// Passes the sound of phone calls on, so that neither side learns the other's address: TURN over UDP, with credentials
// that end by themselves.

const HOST = "127.0.0.1";
/** The ones that both ends of a call accept, and that need no rights. */
const PORTS = [3478, 5349];
const REALM = "mivo";
const CREDENTIAL_MS = 60 * 60 * 1000;
const LIFETIME_S = 600;

const COOKIE = 0x2112a442;
const HEADER_BYTES = 20;
const INTEGRITY_BYTES = 24;

const METHOD = { bind: 1, allocate: 3, refresh: 4, send: 6, data: 7, permit: 8, channel: 9 } as const;
const CLASS = { request: 0x000, indication: 0x010, success: 0x100, error: 0x110 } as const;
const ATTRIBUTE = {
  username: 0x0006,
  integrity: 0x0008,
  error: 0x0009,
  channel: 0x000c,
  lifetime: 0x000d,
  peer: 0x0012,
  data: 0x0013,
  realm: 0x0014,
  nonce: 0x0015,
  relayed: 0x0016,
  mapped: 0x0020,
} as const;

type Attribute = readonly [type: number, value: Uint8Array];

interface Address {
  readonly address: string;
  readonly port: number;
}

interface Message {
  readonly method: number;
  readonly transaction: Buffer;
  readonly attributes: ReadonlyMap<number, Buffer>;
  /** Where the proof of who sent it begins. */
  readonly integrityAt: number | null;
}

interface Allocation {
  readonly relay: Socket;
  readonly permitted: Set<string>;
  readonly channels: Map<number, Address>;
  expiry: NodeJS.Timeout;
}

const padded = (length: number) => Math.ceil(length / 4) * 4;
const keyOf = ({ address, port }: Address) => `${address}:${port}`;

function number32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}

function readMessage(bytes: Buffer): Message | null {
  if (bytes.length < HEADER_BYTES || bytes.readUInt32BE(4) !== COOKIE) return null;
  const attributes = new Map<number, Buffer>();
  let integrityAt: number | null = null;
  for (let at = HEADER_BYTES; at + 4 <= bytes.length; ) {
    const [type, length] = [bytes.readUInt16BE(at), bytes.readUInt16BE(at + 2)];
    if (type === ATTRIBUTE.integrity) integrityAt = at;
    attributes.set(type, bytes.subarray(at + 4, at + 4 + length));
    at += 4 + padded(length);
  }
  return {
    method: bytes.readUInt16BE(0) & 0x0f,
    transaction: bytes.subarray(8, 20),
    attributes,
    integrityAt,
  };
}

function writeMessage(
  type: number,
  transaction: Buffer,
  attributes: readonly Attribute[],
  key?: Buffer,
): Buffer {
  const parts = attributes.map(([name, value]) => {
    const part = Buffer.alloc(4 + padded(value.length));
    part.writeUInt16BE(name, 0);
    part.writeUInt16BE(value.length, 2);
    part.set(value, 4);
    return part;
  });
  const body = Buffer.concat(parts);
  const header = Buffer.concat([Buffer.alloc(4), number32(COOKIE), transaction]);
  header.writeUInt16BE(type, 0);
  header.writeUInt16BE(body.length + (key ? INTEGRITY_BYTES : 0), 2);
  const message = Buffer.concat([header, body]);
  if (!key) return message;
  const proof = Buffer.concat([Buffer.from([0, ATTRIBUTE.integrity, 0, 20]), proofOf(message, key)]);
  return Buffer.concat([message, proof]);
}

const proofOf = (message: Buffer, key: Buffer) => createHmac("sha1", key).update(message).digest();

/** Counts the length up to the proof itself, whatever follows it. */
function isProven(bytes: Buffer, { integrityAt, attributes }: Message, key: Buffer): boolean {
  if (integrityAt === null) return false;
  const signed = Buffer.from(bytes.subarray(0, integrityAt));
  signed.writeUInt16BE(integrityAt - HEADER_BYTES + INTEGRITY_BYTES, 2);
  const given = attributes.get(ATTRIBUTE.integrity);
  return given?.length === 20 && timingSafeEqual(given, proofOf(signed, key));
}

/** Addresses are sent mixed with the cookie, because some routers change those that they recognise. */
function writeAddress({ address, port }: Address): Buffer {
  const ip = Buffer.from(address.split(".").map(Number)).readUInt32BE();
  const bytes = Buffer.alloc(8);
  bytes.writeUInt16BE(1, 0);
  bytes.writeUInt16BE(port ^ (COOKIE >>> 16), 2);
  bytes.writeUInt32BE((ip ^ COOKIE) >>> 0, 4);
  return bytes;
}

function readAddress(bytes: Buffer | undefined): Address | null {
  if (bytes?.length !== 8) return null;
  const address = [...number32((bytes.readUInt32BE(4) ^ COOKIE) >>> 0)].join(".");
  return { address, port: bytes.readUInt16BE(2) ^ (COOKIE >>> 16) };
}

export interface TurnServer {
  /** A way for one call. */
  readonly iceServers: () => IceServers;
  readonly close: () => void;
}

async function listen(): Promise<Socket> {
  for (const port of PORTS) {
    const socket = createSocket("udp4");
    const isOpen = await new Promise<boolean>((resolve) => {
      socket.once("error", () => resolve(false));
      socket.bind(port, HOST, () => resolve(true));
    });
    if (isOpen) return socket;
    socket.close();
  }
  throw new Error("No port for phone calls is free");
}

export async function startTurnServer(): Promise<TurnServer> {
  const socket = await listen();
  const { port } = socket.address();
  const secret = randomBytes(32);
  const nonce = Buffer.from(randomBytes(8).toString("hex"));
  const allocations = new Map<string, Allocation>();

  const credentialOf = (username: string) => createHmac("sha1", secret).update(username).digest("base64");

  /** The key of whoever sent the message; null for one without good credentials. */
  function signerOf(bytes: Buffer, message: Message): Buffer | null {
    const username = message.attributes.get(ATTRIBUTE.username)?.toString() ?? "";
    if (!(Number.parseInt(username, 10) > Date.now() / 1000)) return null;
    const key = createHash("md5")
      .update(`${username}:${REALM}:${credentialOf(username)}`)
      .digest();
    return isProven(bytes, message, key) ? key : null;
  }

  function free(client: string): void {
    const allocation = allocations.get(client);
    allocations.delete(client);
    clearTimeout(allocation?.expiry);
    allocation?.relay.close();
  }

  const expireLater = (client: string) => setTimeout(free, LIFETIME_S * 1000, client).unref();

  async function allocate(client: RemoteInfo): Promise<Allocation> {
    const relay = createSocket("udp4");
    const permitted = new Set<string>();
    const channels = new Map<number, Address>();
    relay.on("message", (data, peer) => {
      if (!permitted.has(peer.address)) return;
      const [channel] = [...channels].find(([, address]) => keyOf(address) === keyOf(peer)) ?? [];
      if (channel === undefined) {
        const attributes = [
          [ATTRIBUTE.peer, writeAddress(peer)],
          [ATTRIBUTE.data, data],
        ] as const;
        const message = writeMessage(METHOD.data | CLASS.indication, randomBytes(12), attributes);
        socket.send(message, client.port, client.address);
        return;
      }
      const header = Buffer.alloc(4);
      header.writeUInt16BE(channel, 0);
      header.writeUInt16BE(data.length, 2);
      socket.send(Buffer.concat([header, data]), client.port, client.address);
    });
    relay.on("error", () => free(keyOf(client)));
    await new Promise<void>((resolve) => relay.bind(0, HOST, resolve));
    const allocation = { relay, permitted, channels, expiry: expireLater(keyOf(client)) };
    allocations.set(keyOf(client), allocation);
    return allocation;
  }

  /** What a request that may be made comes to; null where it makes no sense. */
  async function serve(
    { method, attributes }: Message,
    client: RemoteInfo,
  ): Promise<readonly Attribute[] | null> {
    const known = allocations.get(keyOf(client));
    const lifetime = [ATTRIBUTE.lifetime, number32(LIFETIME_S)] as const;
    if (method === METHOD.allocate) {
      // A request whose answer was lost comes again.
      const { relay } = known ?? (await allocate(client));
      return [
        [ATTRIBUTE.relayed, writeAddress(relay.address())],
        [ATTRIBUTE.mapped, writeAddress(client)],
        lifetime,
      ];
    }
    if (!known) return null;
    if (method === METHOD.refresh) {
      const seconds = attributes.get(ATTRIBUTE.lifetime)?.readUInt32BE() ?? LIFETIME_S;
      if (seconds === 0) {
        free(keyOf(client));
        return [[ATTRIBUTE.lifetime, number32(0)]];
      }
      clearTimeout(known.expiry);
      known.expiry = expireLater(keyOf(client));
      return [lifetime];
    }
    const peer = readAddress(attributes.get(ATTRIBUTE.peer));
    if (!peer || (method !== METHOD.permit && method !== METHOD.channel)) return null;
    known.permitted.add(peer.address);
    const channel = attributes.get(ATTRIBUTE.channel)?.readUInt16BE();
    if (method === METHOD.channel && channel !== undefined) known.channels.set(channel, peer);
    return [];
  }

  async function take(bytes: Buffer, client: RemoteInfo): Promise<void> {
    const own = allocations.get(keyOf(client));
    const channel = bytes.length >= 4 ? bytes.readUInt16BE(0) : 0;
    if (channel >= 0x4000) {
      const peer = own?.channels.get(channel);
      if (peer) own?.relay.send(bytes.subarray(4, 4 + bytes.readUInt16BE(2)), peer.port, peer.address);
      return;
    }
    const message = readMessage(bytes);
    if (!message) return;
    const { method, transaction, attributes } = message;
    if (method === METHOD.send) {
      const [peer, data] = [readAddress(attributes.get(ATTRIBUTE.peer)), attributes.get(ATTRIBUTE.data)];
      if (peer && data && own?.permitted.has(peer.address)) own.relay.send(data, peer.port, peer.address);
      return;
    }
    const answer = (kind: number, given: readonly Attribute[], key?: Buffer) =>
      socket.send(writeMessage(method | kind, transaction, given, key), client.port, client.address);
    if (method === METHOD.bind) return answer(CLASS.success, [[ATTRIBUTE.mapped, writeAddress(client)]]);

    const refuse = (code: number, key?: Buffer) => {
      const reason = Buffer.from([0, 0, Math.floor(code / 100), code % 100]);
      const named = [
        [ATTRIBUTE.error, reason],
        [ATTRIBUTE.realm, Buffer.from(REALM)],
        [ATTRIBUTE.nonce, nonce],
      ] as const;
      answer(CLASS.error, named, key);
    };
    const key = signerOf(bytes, message);
    if (!key) return refuse(401);
    const served = await serve(message, client);
    if (served) answer(CLASS.success, served, key);
    else refuse(437, key);
  }

  socket.on("message", (bytes, client) => void take(bytes, client).catch(() => {}));
  return {
    iceServers() {
      const credential_expires_at = Date.now() + CREDENTIAL_MS;
      const username = `${Math.floor(credential_expires_at / 1000)}:${randomBytes(6).toString("hex")}`;
      const urls = [`turn:${HOST}:${port}?transport=udp`];
      return {
        ice_servers: [{ urls, username, credential: credentialOf(username) }],
        ice_transport_policy: "relay",
        credential_expires_at,
      };
    },
    close() {
      for (const client of allocations.keys()) free(client);
      socket.close();
    },
  };
}
