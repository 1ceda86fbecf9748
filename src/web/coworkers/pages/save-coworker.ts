import { startTeachChat } from "../../actions/teach-chat";
import type { I18n } from "../../i18n/use-i18n";
import { type NewCoworker, saveCoworkerRecords } from "../save-records";

/** Makes a coworker, who then introduces themselves in a first chat. Says what has failed, if anything. */
export async function saveCoworker(
  id: string,
  value: NewCoworker,
  { text }: Pick<I18n, "text">,
): Promise<"saved" | "record" | "chat"> {
  if (!(await saveCoworkerRecords(id, value))) return "record";
  return (await startTeachChat(id, text, "work")) ? "saved" : "chat";
}
