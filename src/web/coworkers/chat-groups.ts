import { type Chat, isTrainingChat } from "@mivo/shared/records/chat";

interface ChatRow {
  readonly id: string;
  readonly created_at?: number;
  readonly value: Pick<Chat, "coworker_id" | "project_id" | "training" | "archived">;
}

interface ProjectRow {
  readonly id: string;
  readonly value: { readonly name: string };
}

interface ChatGroup<Row> {
  /** Null for the chats that the person has with the coworker alone. */
  readonly project: string | null;
  readonly chats: readonly Row[];
}

/** The coworker's chats by project, the newest first. Those that taught it something stay with it when they are put away. */
export function coworkerChatGroups<Row extends ChatRow>(
  coworkerId: string,
  chats: readonly Row[],
  projects: readonly ProjectRow[],
): readonly ChatGroup<Row>[] {
  const own = chats
    .filter(({ value }) => value.coworker_id === coworkerId && (value.training !== null || !value.archived))
    .toSorted((one, other) => (other.created_at ?? 0) - (one.created_at ?? 0));
  const placeOf = ({ value }: Row) => (value.training === null ? value.project_id : null);
  return [...projects.map(({ id, value }) => ({ id, name: value.name })), { id: null, name: null }]
    .map(({ id, name }) => ({ project: name, chats: own.filter((chat) => placeOf(chat) === id) }))
    .filter((group) => group.chats.length > 0);
}

/** Nothing more is said in a chat that was put away, or in which the coworker was taught. */
export const isReadOnlyChat = (chat: ChatRow["value"]): boolean => chat.archived || isTrainingChat(chat);
