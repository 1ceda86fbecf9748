// The few globals that a browser page and Node both offer. Shared code is checked against these and
// the language itself, so that a DOM or Node call here does not compile.

interface AbortSignal {
  readonly aborted: boolean;
  readonly reason: unknown;
  throwIfAborted(): void;
  addEventListener(type: "abort", listener: () => void, options?: { once?: boolean }): void;
  /**
   * Removes only the very function that was added, so callers must keep a reference to it.
   */
  removeEventListener(type: "abort", listener: () => void): void;
}
declare const AbortSignal: {
  abort(reason?: unknown): AbortSignal;
  timeout(ms: number): AbortSignal;
  /**
   * Aborts as soon as one of the given signals does, with that signal's reason; if one has already
   * aborted, the result starts out aborted.
   */
  any(signals: Iterable<AbortSignal>): AbortSignal;
};
interface AbortController {
  readonly signal: AbortSignal;
  abort(reason?: unknown): void;
}
declare const AbortController: { new (): AbortController };

interface URLSearchParams extends Iterable<[string, string]> {
  readonly size: number;
  get(name: string): string | null;
  getAll(name: string): string[];
  has(name: string): boolean;
  /**
   * Replaces all values of the name, whereas append keeps them and adds another.
   */
  set(name: string, value: string): void;
  append(name: string, value: string): void;
  delete(name: string): void;
  keys(): IterableIterator<string>;
  entries(): IterableIterator<[string, string]>;
  toString(): string;
}
declare const URLSearchParams: {
  new (init?: string | Record<string, string> | Iterable<[string, string]>): URLSearchParams;
};
interface URL {
  readonly origin: string;
  /**
   * Tied to the URL: changing a parameter here also changes search and href.
   */
  readonly searchParams: URLSearchParams;
  href: string;
  /**
   * Includes the colon, as in "https:".
   */
  protocol: string;
  username: string;
  password: string;
  host: string;
  hostname: string;
  /**
   * Empty when the URL names no port or its scheme's default one, such as 443 for https.
   */
  port: string;
  pathname: string;
  search: string;
  hash: string;
  toString(): string;
}
declare const URL: {
  /**
   * Throws on an address that cannot be parsed; canParse answers the same question without
   * throwing.
   */
  new (url: string, base?: string | URL): URL;
  canParse(url: string, base?: string): boolean;
};

interface Headers {
  get(name: string): string | null;
}
declare const Headers: { new (init: Record<string, string>): Headers };
interface ReadableStream<T> {
  getReader(): { read(): Promise<{ readonly done: boolean; readonly value?: T }> };
}
interface Response {
  readonly ok: boolean;
  readonly status: number;
  readonly headers: Headers;
  readonly body: ReadableStream<Uint8Array<ArrayBuffer>> | null;
  /**
   * The body can be read only once, either here or through its reader.
   */
  text(): Promise<string>;
}
interface RequestInit {
  method?: string;
  headers?: Headers;
  body?: string;
  /**
   * With this value a redirect rejects the request and is not followed.
   */
  redirect?: "error";
  signal?: AbortSignal;
}
/**
 * Rejects on network failure or abort, but an HTTP error status still resolves, so callers must
 * look at ok or status.
 */
declare function fetch(url: string, init?: RequestInit): Promise<Response>;

interface TextEncoder {
  encode(text?: string): Uint8Array<ArrayBuffer>;
}
declare const TextEncoder: { new (): TextEncoder };
interface TextDecoder {
  /**
   * With stream set, a character split between two chunks is held back until the next call.
   */
  decode(bytes?: ArrayBuffer | ArrayBufferView, options?: { stream?: boolean }): string;
}
declare const TextDecoder: {
  /**
   * With fatal, malformed bytes throw and do not turn into replacement characters.
   */
  new (label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean }): TextDecoder;
};

/**
 * Browsers return a number and Node an object, so the handle is unknown and good only for passing
 * to clearTimeout.
 */
declare function setTimeout(callback: () => void, ms?: number): unknown;
declare function clearTimeout(timer: unknown): void;
declare function setInterval(callback: () => void, ms?: number): unknown;
declare function clearInterval(timer: unknown): void;
declare function queueMicrotask(callback: () => void): void;
declare function structuredClone<T>(value: T): T;
declare function atob(text: string): string;
/**
 * Takes one byte per character and throws above U+00FF, so other text must be encoded to bytes
 * first.
 */
declare function btoa(text: string): string;
declare const performance: { now(): number };
declare const crypto: {
  readonly subtle: { digest(algorithm: "SHA-256", data: Uint8Array<ArrayBuffer>): Promise<ArrayBuffer> };
  randomUUID(): `${string}-${string}-${string}-${string}-${string}`;
  /**
   * Fills the given array in place and returns that same array.
   */
  getRandomValues<T extends ArrayBufferView>(array: T): T;
};
