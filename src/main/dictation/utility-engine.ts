import { EngineFailureSchema, type EngineRequest, EngineSuccessSchema } from "@mivo/shared/dictation/engine";
import type { DictationFailure } from "@mivo/shared/dictation/failure";
import { recordDictationActivity, recordDictationExit } from "@mivo/shared/report/activity";
import { isAbortError } from "@mivo/shared/runtime/calling/call-failure";
import type { z } from "zod";
import { createOnce } from "../app/once";
import type { UtilityProcess } from "../host";
import { reportMainError } from "../process/errors";
import { DictationInferenceError } from "./inference-error";

/** How long a process without a recording keeps its model loaded. */
export const DICTATION_IDLE_MS = 180_000;

export type Backend = "auto" | "cpu";
type Reply = z.output<typeof EngineSuccessSchema>;

/** One recording. One request at a time; each fails once the recording's signal has fired. */
export interface SpeechStream {
  feed(samples: readonly number[]): Promise<string>;
  /** How likely the samples hold speech. */
  score(samples: readonly number[]): Promise<number>;
  finish(): Promise<string>;
}

export interface SpeechEngine {
  start(path: string, signal: AbortSignal): Promise<SpeechStream>;
  /** A recording with the model that is still loaded, if one is. */
  reuseWarm(path: () => Promise<string | null>, signal: AbortSignal): Promise<SpeechStream> | null;
  stop(): void;
}

/** Calls back once, unless the returned function is called first. */
type Timer = (run: () => void, ms: number) => () => void;

const quietTimer: Timer = (run, ms) => {
  const timer = setTimeout(run, ms).unref();
  return () => clearTimeout(timer);
};

const failure = (reason: Exclude<DictationFailure["reason"], "native_failure">, message: string) =>
  new DictationInferenceError({ reason }, message);

interface WorkerOptions {
  readonly process: UtilityProcess;
  readonly timer: Timer;
  readonly onStop: () => void;
}

/** One process with its model. */
function createWorker({ process, timer, onStop }: WorkerOptions) {
  const exited = createOnce();
  let isStopped = false;
  let isOpen = false;
  let loadedPath = "";
  let pending: { resolve(reply: Reply): void; reject(error: unknown): void } | null = null;
  /** While there is no recording: what has to be over before the next one. */
  let idle: Promise<unknown> | null = null;
  let clearIdleTimer = () => {};
  let forgetSignal = () => {};

  function stop(error: unknown = new DOMException("Dictation utility stopped", "AbortError")): void {
    if (isStopped) return;
    isStopped = true;
    onStop();
    clearIdleTimer();
    forgetSignal();
    const request = pending;
    pending = null;
    request?.reject(error);
    process.kill();
  }

  function ask(request: EngineRequest): Promise<Reply> {
    return new Promise((resolve, reject) => {
      if (isStopped || pending) throw failure("utility_unavailable", "Dictation utility unavailable");
      pending = { resolve, reject };
      try {
        process.postMessage(request);
      } catch {
        pending = null;
        stop();
        throw failure("utility_transport", "Dictation utility transport failed");
      }
    });
  }

  process.on("message", (message) => {
    const request = pending;
    if (!request) return;
    pending = null;
    const reply = EngineSuccessSchema.safeParse(message);
    if (reply.success) return request.resolve(reply.data);
    const { data } = EngineFailureSchema.safeParse(message);
    if (data?.stage) recordDictationActivity({ stage: data.stage });
    request.reject(
      new DictationInferenceError(
        data?.failure ?? { reason: "invalid_utility_reply" },
        "Dictation utility failed",
      ),
    );
    stop();
  });
  process.on("exit", (code, signal) => {
    if (!isStopped) recordDictationExit(code, signal);
    stop(failure("utility_exit", "Dictation utility stopped"));
    exited.tell();
  });

  function becomeIdle(after: Promise<unknown>): void {
    idle = after;
    clearIdleTimer = timer(() => {
      if (idle === after) stop();
    }, DICTATION_IDLE_MS);
  }

  function cancel(): void {
    if (!isOpen || pending) {
      stop();
      return;
    }
    isOpen = false;
    const discarded = ask({ action: "discard" });
    becomeIdle(
      discarded.catch((error) => {
        if (!isAbortError(error))
          reportMainError(DictationInferenceError.from(error, "Dictation utility discard failed"), {
            site: "main.dictation",
          });
      }),
    );
  }

  const stream = (signal: AbortSignal): SpeechStream => {
    const send = (request: EngineRequest) => {
      signal.throwIfAborted();
      if (!isOpen) throw failure("missing_stream", "Dictation stream has finished");
      return ask(request);
    };
    return {
      feed: async (pcm) => (await send({ action: "feed", pcm })).text,
      async score(pcm) {
        const { probability } = await send({ action: "feed", pcm });
        if (probability === undefined)
          throw failure("invalid_utility_reply", "Dictation VAD reply has no score");
        return probability;
      },
      async finish() {
        const { text } = await send({ action: "finish" });
        signal.throwIfAborted();
        isOpen = false;
        // The recording's end also ends its signal, and must not end the process.
        forgetSignal();
        becomeIdle(Promise.resolve());
        return text;
      },
    };
  };

  async function open(signal: AbortSignal, prepare: (previous: Promise<unknown> | null) => Promise<unknown>) {
    const previous = idle;
    idle = null;
    clearIdleTimer();
    forgetSignal();
    signal.addEventListener("abort", cancel, { once: true });
    forgetSignal = () => signal.removeEventListener("abort", cancel);
    try {
      signal.throwIfAborted();
      await prepare(previous);
      signal.throwIfAborted();
      isOpen = true;
      return stream(signal);
    } catch (error) {
      stop();
      await exited.happened;
      throw error;
    }
  }

  return {
    stop,
    isIdle: () => idle !== null,
    openCold(path: string, backend: Backend, signal: AbortSignal) {
      loadedPath = path;
      return open(signal, () => ask({ action: "load", path, ...(backend === "cpu" && { backend }) }));
    },
    openWarm: (path: () => Promise<string | null>, signal: AbortSignal) =>
      open(signal, async (previous) => {
        if ((await path()) !== loadedPath)
          throw failure("model_verification", "Dictation model changed before warm start");
        await previous;
        await ask({ action: "stream" });
      }),
  };
}

/**
 * Runs a speech model in a process of its own. That stays for a while after a recording, since loading the model takes
 * long.
 */
export function createDictationUtility(
  launch: (backend: Backend) => UtilityProcess,
  timer: Timer = quietTimer,
): SpeechEngine {
  let current: ReturnType<typeof createWorker> | null = null;

  function startWorker(backend: Backend) {
    current?.stop();
    const worker = createWorker({
      process: launch(backend),
      timer,
      onStop() {
        if (current === worker) current = null;
      },
    });
    current = worker;
    return worker;
  }

  return {
    async start(path, signal) {
      signal.throwIfAborted();
      try {
        return await startWorker("auto").openCold(path, "auto", signal);
      } catch (error) {
        if (signal.aborted) throw error;
        return startWorker("cpu").openCold(path, "cpu", signal);
      }
    },
    reuseWarm(path, signal) {
      signal.throwIfAborted();
      return current?.isIdle() ? current.openWarm(path, signal) : null;
    },
    stop: () => current?.stop(),
  };
}
