/*
 * Reads a response body into one byte array under a size cap, and defines the error that carries a
 * finished reply out of nested calls. The declared length is checked first, then the bytes are
 * counted as the chunks arrive. However the reading ends, the stream is cancelled and the abort
 * listener removed.
 */
import type { MarketplaceError } from "@mivo/shared/marketplace/contract";

/** Ends a request with the reply that it carries. */
export class MarketplaceRefusal extends Error {
  readonly reply: MarketplaceError;

  constructor(error: MarketplaceError["error"], more: Partial<MarketplaceError> = {}) {
    super(error);
    // The spread comes first, so that more cannot replace ok or error.
    this.reply = { ...more, ok: false, error };
  }
}

const invalid = () => new MarketplaceRefusal("invalid_response");
const tooLarge = (observed: number, cap: number) =>
  new MarketplaceRefusal("value_too_large", { observed, cap });

/** Reads an answer, but never more of it than allowed. */
export async function readBoundedBody(
  response: Response,
  cap: number,
  signal: AbortSignal,
  report: (error: Error) => void,
): Promise<Uint8Array<ArrayBuffer>> {
  const declared = response.headers.get("content-length");
  const reader = response.body?.getReader();
  const cancel = () =>
    reader?.cancel().catch((cause: unknown) => {
      report(new Error("Marketplace stream cleanup failed", { cause }));
    });
  signal.addEventListener("abort", cancel, { once: true });
  try {
    if (declared !== null && !/^\d+$/.test(declared)) throw invalid();
    // Without the header this compares Number(null), which is 0, and passes; the counting below
    // then decides alone.
    if (Number(declared) > cap) throw tooLarge(Number(declared), cap);
    if (!reader) throw invalid();
    const chunks: Uint8Array[] = [];
    let size = 0;
    for (;;) {
      signal.throwIfAborted();
      const { done, value } = await reader.read();
      if (done) break;
      size += value.byteLength;
      if (size > cap) throw tooLarge(size, cap);
      chunks.push(value);
    }
    const body = new Uint8Array(size);
    let at = 0;
    for (const chunk of chunks) {
      body.set(chunk, at);
      at += chunk.byteLength;
    }
    return body;
  } finally {
    signal.removeEventListener("abort", cancel);
    void cancel();
  }
}
