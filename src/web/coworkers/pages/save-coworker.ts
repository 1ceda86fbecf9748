import { type Outcome, startTeachChat } from "../../actions/teach-chat";
import type { I18n } from "../../i18n/use-i18n";
import { confirmLifecycle } from "../../runtime/lifecycle";
import { getChats } from "../../stores/records";
import { type NewCoworker, saveCoworkerRecords } from "../save-records";
import { removeCoworker } from "./remove";

/**
 * Makes a coworker, who then introduces themselves in a first chat. Says what became of that, or what came before it.
 * Once the person does not want them any more, nothing of it stays.
 */
export async function saveCoworker(
  id: string,
  value: NewCoworker,
  { text }: Pick<I18n, "text">,
  isWanted: () => boolean = () => true,
): Promise<Outcome | "record" | "cancelled"> {
  const isStored = await saveCoworkerRecords(id, value);
  const outcome = isStored && isWanted() ? await startTeachChat(id, text, "work", isWanted) : null;
  if (!isWanted()) {
    const chats = getChats().filter((chat) => chat.value.coworker_id === id);
    for (const chat of chats) await confirmLifecycle("chat", "remove", chat.id);
    if (isStored) await removeCoworker(id);
    return "cancelled";
  }
  return isStored ? outcome : "record";
}
