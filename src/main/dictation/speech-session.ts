import type { DictationSpeechReply } from "@mivo/shared/dictation/contract";
import type { DictationFailure } from "@mivo/shared/dictation/failure";
import { recordDictationActivity } from "@mivo/shared/report/activity";
import { DictationInferenceError } from "./inference-error";
import type { SpeechEngine, SpeechStream } from "./utility-engine";

/** Of a recording that becomes text and of one whose frames are scored alike. */
export type SessionRequest =
  | StreamRequest
  | { readonly action: "begin"; readonly sessionId: string }
  | { readonly action: "cancel"; readonly sessionId: string };

type StreamRequest =
  | {
      readonly action: "feed";
      readonly sessionId: string;
      readonly sequence: number;
      readonly pcm: readonly number[];
    }
  | { readonly action: "finish"; readonly sessionId: string };

export interface SpeechSessionOptions {
  readonly isQuitting: () => boolean;
  readonly engine: SpeechEngine;
  /** Whether the microphone may be used. */
  readonly permission: () => Promise<boolean>;
  readonly modelAvailable: () => Promise<boolean>;
  readonly modelPath: () => Promise<string | null>;
  readonly report: (error: unknown) => void;
  /** Scores frames instead of writing down what is said. */
  readonly vad?: boolean;
}

interface BeginOptions {
  /** For sound that does not come from this computer's microphone. */
  readonly skipPermission?: boolean;
  /** Hears that the recording was ended from outside. */
  readonly onReset?: (sessionId: string) => void;
}

interface Session extends BeginOptions {
  readonly id: string;
  readonly abort: AbortController;
  sequence: number;
  isBusy: boolean;
  stream?: Promise<SpeechStream>;
  /** What is to become text, should another engine have to hear it again. */
  readonly heard: (readonly number[])[];
  /** Why the stream could not be prepared. */
  failure?: DictationFailure;
}

type Refusal = Extract<DictationSpeechReply, { ok: false }>;

const OK: DictationSpeechReply = { ok: true, text: "" };

export const refuse = (error: Refusal["error"], failure?: DictationFailure): Refusal => ({
  ok: false,
  error,
  ...(failure && { failure }),
});

export type SpeechSession = ReturnType<typeof createSpeechSession>;

/** The one recording that a speech model serves at a time, whoever makes it. */
export function createSpeechSession(options: SpeechSessionOptions) {
  const { engine, permission, modelAvailable, modelPath, report, vad = false } = options;
  let current: Session | null = null;

  function end(session: Session, stopsEngine = false): void {
    if (current === session) current = null;
    session.abort.abort();
    if (stopsEngine) engine.stop();
  }

  /** Ends a recording that met an error, and tells whoever waits for it. */
  function fail(session: Session, error: unknown): Refusal {
    if (current !== session) return refuse("error", session.failure);
    const known = DictationInferenceError.from(error);
    session.failure = known.failure;
    end(session);
    report(known);
    return refuse("error", known.failure);
  }

  async function startEngine({ abort }: Session): Promise<SpeechStream> {
    const path = await modelPath();
    if (path === null) throw new DictationInferenceError({ reason: "model_verification" });
    return engine.start(path, abort.signal);
  }

  async function begin(id: string, beginOptions: BeginOptions): Promise<DictationSpeechReply> {
    if (options.isQuitting()) return refuse("unavailable");
    if (current) return refuse("busy");
    const session: Session = {
      id,
      abort: new AbortController(),
      sequence: 0,
      isBusy: true,
      heard: [],
      ...beginOptions,
    };
    current = session;
    try {
      const isAllowed = beginOptions.skipPermission || (await permission());
      if (current !== session) return refuse("error");
      if (!isAllowed) {
        end(session);
        return refuse("blocked");
      }
      const isAvailable = await modelAvailable();
      if (current !== session) return refuse("error");
      if (!isAvailable) {
        end(session);
        return refuse("unavailable");
      }
      // Sound may come while the model is still loading.
      session.stream = engine.reuseWarm(modelPath, session.abort.signal) ?? startEngine(session);
      session.stream.catch((error) => fail(session, error));
      session.isBusy = false;
      return OK;
    } catch (error) {
      return fail(session, error);
    }
  }

  async function hearAgain(session: Session): Promise<SpeechStream> {
    const stream = await startEngine(session);
    for (const pcm of session.heard) await stream.feed(pcm);
    return stream;
  }

  async function take(
    session: Session,
    request: StreamRequest,
    isAgain = false,
  ): Promise<DictationSpeechReply> {
    try {
      const stream = await session.stream;
      if (!stream || current !== session) return refuse("error", session.failure);
      if (request.action === "finish") {
        const text = await stream.finish();
        if (current !== session) return refuse("error");
        end(session);
        return { ok: true, text };
      }
      const { pcm } = request;
      const reply = vad
        ? { text: "", probability: await stream.score(pcm) }
        : { text: await stream.feed(pcm) };
      if (!vad) session.heard.push(pcm);
      return current === session ? { ok: true, ...reply } : refuse("error");
    } catch (error) {
      if (current === session) recordDictationActivity({ stage: request.action });
      if (current !== session || isAgain) return fail(session, error);
      // What the person said is not lost with the engine that heard it.
      report(DictationInferenceError.from(error));
      session.stream = hearAgain(session);
      return take(session, request, true);
    }
  }

  async function request(
    sent: SessionRequest,
    beginOptions: BeginOptions = {},
  ): Promise<DictationSpeechReply> {
    if (sent.action === "begin") return begin(sent.sessionId, beginOptions);
    const session = current?.id === sent.sessionId ? current : null;
    if (sent.action === "cancel") {
      if (session) end(session);
      return OK;
    }
    const isFeed = sent.action === "feed";
    if (!session) return refuse("error", isFeed ? { reason: "stale_session" } : undefined);
    if (session.isBusy || !session.stream) {
      if (isFeed) recordDictationActivity({ action: "feed", reason: "busy" });
      return refuse("busy");
    }
    if (isFeed && sent.sequence !== session.sequence) {
      recordDictationActivity({ action: "feed", reason: "error" });
      end(session, true);
      return refuse("error", { reason: "sequence_mismatch" });
    }
    if (isFeed) session.sequence += 1;
    session.isBusy = true;
    const reply = await take(session, sent);
    session.isBusy = false;
    return reply;
  }

  function reset(): void {
    const session = current;
    engine.stop();
    if (!session) return;
    end(session);
    session.onReset?.(session.id);
  }

  return {
    request,
    cancel(sessionId: string, stopsEngine = false) {
      if (current?.id === sessionId) end(current, stopsEngine);
    },
    reset,
  };
}
