import type { Chat } from "@mivo/shared/records/chat";

/** A chat in which a coworker learns a task from the person; it can only be read afterwards. */
export const isTrainingChat = ({ training }: Pick<Chat, "training">): boolean =>
  training === "interview" || training === "teach";
