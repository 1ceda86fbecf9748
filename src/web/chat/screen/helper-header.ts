import type { SessionOwner } from "@mivo/shared/runtime/session-owner";
import { folderLabel } from "../../coworkers/folder-label";
import { type HelperRuns, helperChatTitle, rootChatOf } from "../../coworkers/helper-runs";
import { aiAppName } from "../../engines/apps/names";
import type { I18n } from "../../i18n/use-i18n";
import type { ParentOf } from "../../stores/session-parents";
import { isInsideFolder } from "../tools/file-places";

interface HelperHeaderInput {
  readonly sessionId: string;
  readonly owner: SessionOwner<unknown>;
  readonly runs: HelperRuns;
  readonly chats: readonly {
    readonly id: string;
    readonly value: { readonly title: string; readonly coworker_id: string };
  }[];
  readonly coworkers: readonly { readonly id: string; readonly name: string }[];
  readonly projects: readonly {
    readonly value: { readonly name: string; readonly folder: string };
  }[];
  readonly parentOf: ParentOf;
  readonly harness: string;
  readonly cwd: string;
  readonly sessionTitle: string | null;
  readonly text: I18n["text"];
}

interface HelperHeader {
  readonly title: string;
  /** Whose work it is. */
  readonly agent: string;
  /** Where it works. */
  readonly place: string;
}

/** What stands above a helper's own conversation. */
export function helperChatHeader(input: HelperHeaderInput): HelperHeader {
  const { sessionId, owner, runs, chats, coworkers, projects, parentOf, harness, cwd, sessionTitle, text } =
    input;
  const chatIds = new Set(chats.map(({ id }) => id));
  const rootId = owner.kind === "review" ? owner.chatId : rootChatOf(sessionId, { chatIds, runs, parentOf });
  const root = chats.find(({ id }) => id === rootId)?.value;
  const work = runs.helpers.get(sessionId);
  const coworkerId = work?.coworkerId ?? root?.coworker_id;
  const coworker = coworkers.find(({ id }) => id === coworkerId)?.name;
  const agent = coworker ?? (aiAppName(harness) || text("chat.helper.someone"));
  const chat = sessionTitle || work?.chat || root?.title;
  const project = projects.find(({ value }) => isInsideFolder(cwd, "", value.folder))?.value.name;
  const notes = coworker === undefined ? undefined : text("chat.helper.ownNotes", { agent: coworker });
  return {
    title:
      helperChatTitle(runs, sessionId, coworkers, text) ?? (chat ? text("chat.helperChat", { chat }) : agent),
    agent,
    place: project ?? notes ?? (folderLabel(cwd) || text("errors.command.cwd_not_allowed.thisFolder")),
  };
}
