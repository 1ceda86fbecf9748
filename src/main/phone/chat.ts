import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { refusalOf } from "@mivo/shared/runtime/calling/call-failure";
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { withBrainstormGuidance } from "@mivo/shared/runtime/protocol/message-markers";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { chatTools } from "@mivo/shared/runtime/protocol/tools/chats";
import type {
  NoOtherArguments,
  RuntimeTool,
  ToolArgumentsOf,
  ToolOutput,
} from "@mivo/shared/runtime/protocol/tools/define";
import { recordTools } from "@mivo/shared/runtime/protocol/tools/records";
import { sendOrSteer, sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { z } from "zod";

/** What phone calls need of the Runtime. */
export interface PhoneRuntime {
  readonly tools: RuntimeCaller;
  readonly connection: () => Promise<ConnectionResult>;
  /** The account that takes calls; null while none with voice is signed in. */
  readonly accountScope: () => string | null;
}

interface CallChat {
  /** Of the session that carries the chat. */
  readonly status: SessionStatus;
  /** The number of its newest event. */
  readonly tail: () => Promise<number | null>;
  /** Has the coworker's AI app get ready before the caller has said something. */
  readonly wake: () => void;
  /** Gives whether the message was taken. */
  readonly send: (text: string, key: string, state: SessionState) => Promise<boolean>;
}

const CalledChatSchema = z.object({ archived: z.boolean(), active_session_id: SessionIdSchema });

/** The chat that is called; null where the account has none that can be talked in. */
export async function readChatForCall(
  { tools, accountScope }: PhoneRuntime,
  chatId: string,
  signal: AbortSignal,
): Promise<CallChat | null> {
  const scope = accountScope();
  if (scope === null) return null;
  const isGone = () => signal.aborted || accountScope() !== scope;

  async function ask<Tool extends RuntimeTool, Given extends ToolArgumentsOf<Tool>>(
    tool: Tool,
    given: Given & NoOtherArguments<Given, Tool>,
  ): Promise<ToolOutput<Tool> | null> {
    const answer = await tools.call(tool, given, { signal, deferRefusalReport: true });
    if (answer.ok) return answer.data;
    if (refusalOf(answer.cause)) return null;
    throw answer.cause;
  }

  // Refused for the chats of other accounts.
  if (!(await ask(chatTools.chat_read, { chat_id: chatId, limit: 1, app_scope: scope }))) return null;
  const record = await ask(recordTools.records_get, { collection: "chats", id: chatId });
  const chat = CalledChatSchema.safeParse(record?.value).data;
  if (!chat || chat.archived) return null;
  const session_id = chat.active_session_id;
  const status = await ask(sessionTools.status, { session_id });
  if (status?.session_id !== session_id || isGone()) return null;

  return {
    status,
    async tail() {
      const page = await ask(sessionTools.events, { session_id, before_seq: Number.MAX_SAFE_INTEGER });
      return page?.next_seq ?? null;
    },
    wake() {
      if (status.state !== "done" || isGone()) return;
      // Where it cannot start, the first message tells so.
      ask(sessionTools.resume, { session_id, warm: true }).catch(() => {});
    },
    async send(text, key, state) {
      if (isGone()) return false;
      const message = withBrainstormGuidance(text, "spoken");
      const history_content = { origin: "person", text } as const;
      const given = { session_id, message, key, history_content };
      return (await ask(sessionTools[sendOrSteer(state, true)], given)) !== null;
    },
  };
}
