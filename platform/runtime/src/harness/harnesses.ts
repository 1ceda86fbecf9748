import type { ModelPicks } from "@mivo/shared/engines/contract";
import type { Capability, SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { Harness, ModelsOutput, RoutingSchema } from "@mivo/shared/runtime/protocol/harness";
import type { z } from "zod";
import type { Agent, AgentListener, AgentStart } from "./agent";
import type { PlanWindow } from "./unsettled";

/** What a session asks of the AI app that is to run it. */
interface HarnessWish {
  /** Null leaves the choice to the Runtime. */
  readonly harness: string | null;
  /** The AI apps to choose from; left out, all are. */
  readonly among?: readonly string[];
  readonly mode: SessionMode;
  readonly requires: readonly Capability[];
  /** The account in whose name it works, if one is signed in. */
  readonly scope?: string | undefined;
  /** The chat is to begin also where its AI app cannot work yet, and then tells why. */
  readonly isPatient?: boolean;
}

/** A conversation that someone had with an AI app, wherever it was started. */
export interface PastWork {
  readonly harness: string;
  readonly cwd: string;
  /** When it was last used; null when the AI app does not say. */
  readonly at: number | null;
}

export interface PlanUsage {
  readonly at: number;
  readonly windows: readonly PlanWindow[];
}

/** The AI apps of this computer: what is installed, which takes work, and the way to start one. */
export interface Harnesses {
  /** Lets every app say what it can do, in the background. Until then the list may be from an earlier start. */
  start(): void;
  list(options?: {
    /** Asks those again that could not work when they were last asked. */
    readonly isCertain?: boolean;
    readonly refresh?: boolean;
    readonly harness?: string | undefined;
    /**
     * The person says that something has changed: the apps tell anew which models they have, the next time that
     * somebody asks for them, and whether their plan is used up, the next time that they are to work.
     */
    readonly anew?: boolean;
  }): Promise<readonly Harness[]>;
  /** Refuses with `harness_not_found`, `harness_not_installed` or what the AI app itself answers. */
  models(harness: string): Promise<ModelsOutput>;
  /** The app works with another account or other keys now: what it told of its models and plan counts no more. */
  forget(harness: string): void;
  /** What the app last told of the person's plan; null when it told nothing. */
  planUsage(harness: string): PlanUsage | null;
  /** When the usage limit was met that keeps the app from working; null when there is none. */
  limitSeenAt(harness: string): number | null;
  picks(harness: string): ModelPicks;
  /** Refuses where the person has switched off the model, or all that the app has. */
  requireModel(harness: string, model: string | null): Promise<void>;
  setPicks(picks: ModelPicks): ModelPicks;
  /** The AI app for a new session. Refuses with `no_harness_available` and its candidates. */
  route(wish: HarnessWish): Promise<z.infer<typeof RoutingSchema>>;
  /** Starts the AI app's process and its conversation for one session; rejects with an `AgentError`. */
  open(harness: string, start: AgentStart, listener: AgentListener, signal?: AbortSignal): Promise<Agent>;
  /**
   * Has the process for such a start get ready, until the signal. It hears of nothing that belongs to the session, and only
   * a session that starts it in the very same way gets it.
   */
  getReady(harness: string, start: AgentStart, signal: AbortSignal): Promise<void>;
  /** What the AI apps remember of their earlier work; takes some seconds. */
  pastWork(): Promise<readonly PastWork[]>;
  /** Ends every process that is still running. */
  stop(): Promise<void>;
}
