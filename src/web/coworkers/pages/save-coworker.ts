import { startTeachChat } from "../../actions/teach-chat";
import type { I18n } from "../../i18n/use-i18n";
import { confirmLifecycle } from "../../runtime/lifecycle";
import { getChats } from "../../stores/records";
import { type NewCoworker, saveCoworkerRecords } from "../save-records";
import { removeCoworker } from "./remove";

/**
 * Makes a coworker, who then introduces themselves in a first chat. Says what has failed, if anything. Once the person
 * does not want them any more, nothing of it stays.
 */
export async function saveCoworker(
  id: string,
  value: NewCoworker,
  { text }: Pick<I18n, "text">,
  isWanted: () => boolean = () => true,
): Promise<"saved" | "record" | "chat" | "cancelled"> {
  const isStored = await saveCoworkerRecords(id, value);
  const hasStarted = isStored && isWanted() && (await startTeachChat(id, text, "work", isWanted));
  if (!isWanted()) {
    const chats = getChats().filter((chat) => chat.value.coworker_id === id);
    for (const chat of chats) await confirmLifecycle("chat", "remove", chat.id);
    if (isStored) await removeCoworker(id);
    return "cancelled";
  }
  if (!isStored) return "record";
  return hasStarted ? "saved" : "chat";
}
