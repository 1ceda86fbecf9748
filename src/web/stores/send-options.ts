import type { UploadedReference } from "@mivo/shared/records/attachment";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { BrainstormKind } from "@mivo/shared/runtime/protocol/message-markers";
import type { SendContextSchema } from "@mivo/shared/runtime/protocol/tools";
import type { z } from "zod";

/** Tells the coworker that the conversation is spoken, or written again. */
export interface BrainstormFlavour {
  readonly kind: BrainstormKind;
  /** Rises with each flavour that the page makes. */
  readonly revision: number;
}

/** Uploads of a draft that go out with the message. */
export interface DraftSubmission {
  readonly draft_id: string;
  readonly attachments: readonly (UploadedReference & { readonly upload_id: string })[];
  /** The uploads stay with the draft, because further coworkers get them too. */
  readonly retain_draft_bindings?: true;
}

/** The message behind what was said in its thread, and the keys of what that was. */
export interface ThreadContext {
  readonly message: string;
  readonly keys: readonly string[];
}

/** The coworker's limits as they are told with a message. */
export interface LimitNotice {
  readonly signature: string;
  /** False where the coworker hears of them for the first time. */
  readonly changed: boolean;
}

export type DeliveryTool = "send" | "steer";

/** How one message is to be sent, and how it was when it went out before. */
export interface SendOptions {
  /** Names the message for life: however often it is sent, it arrives once. */
  readonly key?: string | undefined;
  readonly attachments?: readonly UploadedReference[] | undefined;
  readonly draftSubmission?: DraftSubmission | undefined;
  /** The coworkers that the message is for. */
  readonly mentions?: readonly string[] | undefined;
  /** May change the course of a turn under way. */
  readonly steer?: boolean | undefined;
  readonly brainstorm?: BrainstormFlavour | null | undefined;
  readonly threadContext?: ThreadContext | null | undefined;
  /** What the person typed, where the message says more. */
  readonly personText?: string | undefined;
  /** The application wrote the message, not the person. */
  readonly appOwned?: boolean | undefined;
  readonly context?: z.infer<typeof SendContextSchema> | undefined;
  readonly limitChange?: LimitNotice | null | undefined;
  /** Leaves the session's mode as it is. */
  readonly keepMode?: boolean | undefined;
  /** Goes again because an AI app refused its images. */
  readonly imageRecovery?: boolean | undefined;
  // Kept from an earlier dispatch, for the next one to be the same.
  readonly delivery?: { readonly mode?: SessionMode } | undefined;
  readonly deliveryTool?: DeliveryTool | undefined;
  /** The only session that may get the message: it may have it already. */
  readonly deliveryTarget?: string | undefined;
}

export type KeyedSendOptions = SendOptions & { readonly key: string };

export function completeSendOptions({ attachments, ...options }: SendOptions): KeyedSendOptions {
  return {
    ...options,
    ...(attachments && attachments.length > 0 && { attachments }),
    key: options.key ?? crypto.randomUUID(),
  };
}

/** What a new message has in common with the one that these options sent. */
export function optionsForNewMessage({
  key: _key,
  limitChange: _limitChange,
  delivery: _delivery,
  deliveryTool: _tool,
  deliveryTarget: _target,
  ...options
}: SendOptions): SendOptions {
  return options;
}
