import type { Chat } from "@mivo/shared/records/chat";
import { structurallyEqual } from "@mivo/shared/values/equality";

interface ChatRow {
  readonly id: string;
  readonly value: Chat;
  readonly created_at?: number;
}
export interface ChatViewRow {
  readonly id: string;
  readonly value: Omit<Chat, "onboarding_apply">;
  readonly created_at?: number;
}

const viewRows = new WeakMap<ChatRow, ChatViewRow>();
let last: {
  readonly chats: readonly ChatRow[];
  readonly view: readonly ChatViewRow[];
  readonly byId: ReadonlyMap<string, ChatViewRow>;
} = { chats: [], view: [], byId: new Map() };

/**
 * The chats without the state of their proposal cards. Rows, and the list itself in its earlier order, stay the
 * same while nothing else changed.
 */
export function withoutOnboardingApply(chats: readonly ChatRow[]): readonly ChatViewRow[] {
  if (chats === last.chats) return last.view;
  const rows = chats.map(viewRowOf);
  const unchanged = rows.length === last.view.length && rows.every((row) => last.byId.get(row.id) === row);
  last = unchanged
    ? { ...last, chats }
    : { chats, view: rows, byId: new Map(rows.map((row) => [row.id, row])) };
  return last.view;
}

/** Few chats have any. */
function withoutCards(row: ChatRow): ChatViewRow {
  if (!("onboarding_apply" in row.value)) return row;
  const { onboarding_apply: _, ...value } = row.value;
  return { ...row, value };
}

function viewRowOf(row: ChatRow): ChatViewRow {
  const seen = viewRows.get(row);
  if (seen) return seen;
  const fresh = withoutCards(row);
  const earlier = last.byId.get(row.id);
  const view = earlier && structurallyEqual(earlier, fresh) ? earlier : fresh;
  viewRows.set(row, view);
  return view;
}
