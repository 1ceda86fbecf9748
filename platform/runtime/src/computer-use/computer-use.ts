import { secretsEqual } from "@mivo/node/secrets-equal";
import {
  type BrowserRef,
  BrowserRefSchema,
  COMPUTER_USE_UNSUPPORTED_DESKTOP,
  NativePrepareResultSchema,
  type TypeSecretResult,
  TypeSecretResultSchema,
  UnsupportedDesktopResultSchema,
} from "@mivo/shared/runtime/computer-use";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import type { JsonValue } from "@mivo/shared/values/json";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import { errorText } from "../runtime/log";
import { askBroker } from "./broker";
import { type BrowserQuestions, createBrowserQuestions } from "./browser-questions";

const CHOICE = "computer use";

const PersonSchema = z.object({
  /** The person has read what coworkers can do with the computer. */
  acknowledged: z.boolean().default(false),
  /** The session in whose chat that stands as well. */
  notice: z.string().nullable().default(null),
  browsers: z.array(BrowserRefSchema).default([]),
});
type Person = z.infer<typeof PersonSchema>;

/** A coworker who does nothing on the screen for so long makes room for others. */
const IDLE_MS = 60_000;

/** One coworker at the computer. */
interface Use {
  readonly session: string;
  readonly stop: AbortController;
  readonly questions: BrowserQuestions;
  readonly idle: NodeJS.Timeout;
  calls: number;
  ready: Promise<boolean> | null;
  /** The person was told that the screen cannot be used. */
  isUnsupported: boolean;
}

const failure = (text: string) => ({ isError: true, content: [{ type: "text" as const, text }] });

const NOT_ALLOWED = failure("Computer use is off for this chat. The person can turn it on in your profile.");
const NOT_READY = failure(
  "Mivo cannot reach the screen now, or the person has not yet let coworkers use it.",
);
const STOPPED = failure("The person has stopped this.");
const TAKEN = failure("A teammate is using the computer now. Try again once they are done.");

/** What the screen knows a conversation by. */
const channelOf = (session: string): string => session.slice(session.indexOf("_") + 1);

/** Lets coworkers use the person's computer: one at a time, where it is on, and only during their own turn. */
export function createComputerUse(
  context: Pick<
    RuntimeContext,
    "choices" | "desktop" | "notices" | "connectors" | "sessions" | "log" | "now"
  >,
) {
  const { choices, desktop, notices, connectors, log, now } = context;
  let use: Use | null = null;
  /** What the person said about browsers during a coworker's turn holds for all of it. */
  const questionsOf = new Map<string, BrowserQuestions>();
  /** Whose turn is being ended, for which their AI app may take a while. */
  const stopping = new Set<string>();
  /** The screen forgets the last coworker before it gets another one. */
  let released: Promise<unknown> = Promise.resolve();

  const person = (): Person => choices.get(CHOICE, PersonSchema) ?? PersonSchema.parse({});
  const change = (next: Partial<Person>) => choices.put(CHOICE, { ...person(), ...next });

  const isWorking = (session: string) => isAtWork(context.sessions.status(session)?.state);
  const mayUse = (session: string) => connectors.usesComputer(context.sessions.placeOf(session));

  function release(): void {
    if (!use) return;
    const { stop, questions, idle } = use;
    use = null;
    clearTimeout(idle);
    stop.abort();
    questions.end();
    const { computerUseHost: host } = desktop;
    if (!host) return;
    released = askBroker(host, { method: "native/reset" }).catch((error: unknown) =>
      log("warn", "The screen was not told that a coworker is done", { error: errorText(error) }),
    );
  }

  notices.subscribe((notice) => {
    if (notice.type !== "session" || isAtWork(notice.status.state)) return;
    const { session_id } = notice.status;
    questionsOf.delete(session_id);
    if (session_id === use?.session) release();
  });

  /** Gets the screen ready, and tells the person first what that means. */
  async function prepare(signal?: AbortSignal): Promise<boolean> {
    const { computerUseHost: host } = desktop;
    if (!host) return false;
    const isNew = !person().acknowledged;
    try {
      const params = { explain: isNew, prompt: isNew };
      const answer = await askBroker(host, { method: "native/prepare", params }, signal);
      return NativePrepareResultSchema.parse(answer).ready;
    } catch (error) {
      log("warn", "The screen could not be got ready", { error: errorText(error) });
      return false;
    }
  }

  function leaveWhenIdle(session: string): void {
    if (use?.session !== session) return;
    // The next click may wait for the person's yes.
    const isAsking = Boolean(context.sessions.status(session)?.pending_permission);
    if (use.calls > 0 || isAsking) return void use.idle.refresh();
    release();
    context.sessions.announce(session);
  }

  async function keepBusy<Result>(own: Use, work: () => Promise<Result>): Promise<Result> {
    own.calls++;
    try {
      return await work();
    } finally {
      own.calls--;
      if (use === own) own.idle.refresh();
    }
  }

  /** Asks the screen for the coworker who has it. */
  async function askFor(own: Use, request: Parameters<typeof askBroker>[1], signal?: AbortSignal) {
    const signals = AbortSignal.any([own.stop.signal, ...(signal ? [signal] : [])]);
    try {
      return await keepBusy(own, () => askBroker(hostOrRefuse(), request, signals));
    } catch (error) {
      // The driver may have ended: the next call gets it ready again.
      own.ready = null;
      throw error;
    }
  }

  /** Gives the computer to a coworker, or says why not. */
  async function begin(session: string): Promise<Use | typeof NOT_ALLOWED> {
    if (!mayUse(session)) return NOT_ALLOWED;
    if (!isWorking(session) || stopping.has(session)) return STOPPED;
    if (use && use.session !== session) return TAKEN;
    if (!use) {
      const questions = questionsOf.get(session) ?? createBrowserQuestions();
      questionsOf.set(session, questions);
      const idle = setTimeout(leaveWhenIdle, IDLE_MS, session).unref();
      use = {
        session,
        stop: new AbortController(),
        questions,
        idle,
        calls: 0,
        ready: null,
        isUnsupported: false,
      };
      context.sessions.announce(session);
    }
    const own = use;
    own.ready ??= released.then(() => prepare(own.stop.signal));
    const isReady = await keepBusy(own, async () => own.ready);
    if (own.stop.signal.aborted) return STOPPED;
    if (isReady) return own;
    // The next call asks again.
    own.ready = null;
    return NOT_READY;
  }

  const hostOrRefuse = () => desktop.computerUseHost ?? refuse("invalid_state", "There is no screen to use");

  /** The main process alone knows the proof. */
  function requireHost(proof: string): void {
    const { computerUseHost: host } = desktop;
    if (!host || !secretsEqual(proof, host.secret)) refuse("forbidden", "This is for the application alone");
  }

  const isNoticeDue = () => {
    const { acknowledged, notice } = person();
    return acknowledged && notice === null;
  };

  return {
    requireHost,
    isUsedBy: (session: string): boolean => use?.session === session,

    async listTools(): Promise<unknown> {
      const host = hostOrRefuse();
      await askBroker(host, { method: "native/prepare", params: { explain: false, prompt: false } });
      return askBroker(host, { method: "tools/list", channel: crypto.randomUUID() });
    },

    /** Has a coworker who was stopped leave the computer at once, however long their turn takes to end. */
    async leaveWhile(session: string, ending: Promise<void>): Promise<void> {
      stopping.add(session);
      if (use?.session === session) {
        release();
        context.sessions.announce(session);
      }
      try {
        await ending;
      } finally {
        stopping.delete(session);
      }
    },

    /** What a tool of the screen answers to a coworker. */
    async callTool(session: string, name: string, input: JsonValue, signal: AbortSignal): Promise<unknown> {
      const own = await begin(session);
      if ("isError" in own) return own;
      const params = { name, arguments: input };
      const request = { method: "tools/call", channel: channelOf(session), params } as const;
      try {
        const result = await askFor(own, request, signal);
        const refusal = UnsupportedDesktopResultSchema.safeParse(result).data;
        if (refusal && !own.isUnsupported) {
          own.isUnsupported = true;
          const [{ text: message }] = refusal.content;
          context.sessions.warn(session, { message, code: COMPUTER_USE_UNSUPPORTED_DESKTOP });
        }
        return result;
      } catch (error) {
        if (own.stop.signal.aborted) return STOPPED;
        log("warn", "The screen did not answer", { tool: name, error: errorText(error) });
        return NOT_READY;
      }
    },

    async typeSecret(session: string, text: string): Promise<TypeSecretResult> {
      const own = await begin(session);
      if ("isError" in own) return "computer_use_unavailable";
      const request = {
        method: "session/type-secret",
        channel: channelOf(session),
        params: { text },
      } as const;
      try {
        return TypeSecretResultSchema.parse(await askFor(own, request));
      } catch {
        return "computer_use_unavailable";
      }
    },

    /**
     * Before a chat begins, whoever's it is. Where coworkers can use the computer only once it was turned on, the person
     * hears of it then, and the screen is got ready for those who have it.
     */
    async prepareForChat(): Promise<{ readonly ready: boolean; readonly notice: boolean }> {
      const ready = connectors.isComputerOffByDefault ? person().acknowledged : await prepare();
      return { ready, notice: ready && isNoticeDue() };
    },
    retry: () => ({ ready: person().acknowledged, notice: isNoticeDue() }),
    /** The person has turned it on somewhere. */
    turnedOn: () => void (person().acknowledged || prepare()),
    acknowledge(): boolean {
      change({ acknowledged: true });
      return true;
    },
    /** Keeps the first chat of a coworker who can use the computer: there the person is told. */
    remember(session: string): string | null {
      if (isNoticeDue() && mayUse(session)) change({ notice: session });
      return person().notice;
    },
    notice: () => person().notice,

    browsers: () => person().browsers,
    async removeBrowser(key: string): Promise<void> {
      change({ browsers: person().browsers.filter((browser) => browser.key !== key) });
      // The screen remembers what it asked.
      const { computerUseHost: host } = desktop;
      if (host) await askBroker(host, { method: "native/reset" });
    },
    beginBrowser(browser: BrowserRef, expiresAt: number) {
      if (!use) return { outcome: "denied" as const };
      if (person().browsers.some(({ key }) => key === browser.key)) return { outcome: "allowed" as const };
      return use.questions.begin(browser, expiresAt - now());
    },
    waitForBrowser: async (ticket: string): Promise<boolean> => (await use?.questions.wait(ticket)) ?? false,
    answerBrowser(ticket: string, allowed: boolean): boolean {
      const browser = use?.questions.answer(ticket, allowed);
      if (!browser) return false;
      change({ browsers: [...person().browsers, browser] });
      return true;
    },
  };
}
export type ComputerUse = ReturnType<typeof createComputerUse>;
