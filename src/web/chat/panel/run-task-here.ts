import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import type { TaskItem } from "../../tasks/coworker-tasks";
import { runNowPrompt } from "../../tasks/run-prompt";
import { useOpenChat } from "../open/open-chat";
import type { TaskRunner } from "./chat-panel";

/** Runs tasks in the open chat, like a message that the person sends. */
export function useRunTaskHere(): TaskRunner {
  const { text } = useI18n();
  const { chat, history, capacity, source, delivery, commands, writing } = useOpenChat();
  const run = useStableCallback(({ id, name }: TaskItem) => {
    if (!chat) return;
    writing.noteSent();
    const prompt = runNowPrompt(text, name);
    const send = () =>
      commands.run((finish) => void delivery.resumer.runTask(chat, id, prompt).then(finish), send);
    send();
  });
  const isBusy = !history.ready || commands.inFlight;
  return { run, disabled: isBusy || source.archived || capacity.full };
}
