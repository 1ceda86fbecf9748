import type { UploadedReference } from "@mivo/shared/records/attachment";
import type { RecordValue } from "@mivo/shared/records/validate";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { ModelOptions } from "@mivo/shared/runtime/protocol/model-options";
import type { StartResult } from "../../../coworkers/start-result";

export interface Row<T extends "chats" | "coworkers" | "projects" | "threads"> {
  readonly id: string;
  readonly value: RecordValue<T>;
}

/** The first message of a new chat. */
export interface StartRequest extends ModelOptions {
  readonly prompt: string;
  /** Names the message for life: however often the start is tried, one session comes of it. */
  readonly key: string;
  readonly kind?: "brainstorm";
  /** Starts the session without its first message. */
  readonly deferPrompt?: boolean;
  readonly attachments?: readonly UploadedReference[];
  /** The application wrote the message, not the person. */
  readonly firstMessageAppOwned?: boolean;
  /** The trained task that the message runs. */
  readonly taskId?: string | null;
  /** What the person typed, where the message says more. */
  readonly personText?: string;
  readonly title?: string;
  /** The AI app and its model; null leaves the choice to the Runtime. */
  readonly engine: string | null;
  readonly model: string | null;
}

/** Starts chats with one coworker: alone, or in a project. */
export interface ChatStartPlanner {
  run(client: RuntimeCaller, request: StartRequest): Promise<StartResult>;
}
