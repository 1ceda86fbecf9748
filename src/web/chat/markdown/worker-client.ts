import { MARKDOWN_WORKER_LIMITS } from "./split";
import { MarkdownWorkerReplySchema, type MarkdownWorkerRequest } from "./worker/messages";

interface MarkdownWorker {
  /** Listens until the returned function is called. */
  readonly receive: (onMessage: (message: unknown) => void, onError: () => void) => () => void;
  readonly send: (request: MarkdownWorkerRequest) => void;
  readonly terminate: () => void;
}

export function createMarkdownWorker(): MarkdownWorker {
  const worker = new Worker(new URL("./worker/entry.ts", import.meta.url), { type: "module" });
  return {
    receive(onMessage, onError) {
      const listeners = new AbortController();
      const { signal } = listeners;
      worker.addEventListener("message", ({ data }) => onMessage(data), { signal });
      worker.addEventListener("messageerror", onError, { signal });
      worker.addEventListener("error", onError, { signal });
      return () => listeners.abort();
    },
    send: (request) => worker.postMessage(request),
    terminate: () => worker.terminate(),
  };
}

/**
 * The blocks of a long document, or null when it is broken, would take too long to draw, or is not wanted. The time counts
 * from the worker's first sign of life: how long a busy computer takes to start it says nothing about the document.
 */
export function renderMarkdownBlocks(
  request: MarkdownWorkerRequest,
  signal: AbortSignal,
  createWorker: () => MarkdownWorker = createMarkdownWorker,
): Promise<readonly string[] | null> {
  if (signal.aborted) return Promise.resolve(null);
  return new Promise((resolve) => {
    let worker: MarkdownWorker | undefined;
    let stopListening: (() => void) | undefined;
    const end = (blocks: readonly string[] | null) => {
      clearTimeout(deadline);
      clearTimeout(lifetime);
      signal.removeEventListener("abort", giveUp);
      stopListening?.();
      worker?.terminate();
      resolve(blocks);
    };
    const giveUp = () => end(null);
    let deadline: ReturnType<typeof setTimeout> | undefined;
    let lifetime: ReturnType<typeof setTimeout> | undefined;
    signal.addEventListener("abort", giveUp);
    const receive = (message: unknown) => {
      const reply = MarkdownWorkerReplySchema.safeParse(message);
      if (!reply.success) giveUp();
      else if ("blocks" in reply.data) end(reply.data.blocks);
      else {
        clearTimeout(deadline);
        deadline = setTimeout(giveUp, MARKDOWN_WORKER_LIMITS.deadline);
        lifetime ??= setTimeout(giveUp, MARKDOWN_WORKER_LIMITS.lifetime);
      }
    };
    try {
      worker = createWorker();
      stopListening = worker.receive(receive, giveUp);
      worker.send(request);
    } catch {
      giveUp();
    }
  });
}
