/*
 * Keeps the stop and retry functions registered for a chat in a map by chat id, so that other code
 * can call them without knowing the screen, and draws the stop button. A call for a chat with
 * nothing registered does nothing.
 */
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";

/** What any part of the page can do about a chat's work while its screen is open. */
export interface ProgressControls {
  readonly stop: () => void;
  readonly retry: () => void;
}

const controlsByChat = new Map<string, ProgressControls>();

export function registerProgressControls(chatId: string, controls: ProgressControls): () => void {
  controlsByChat.set(chatId, controls);
  return () => {
    // A later registration for the same chat may have replaced these controls; the cleanup of the
    // earlier one must then leave the newer in place.
    if (controlsByChat.get(chatId) === controls) controlsByChat.delete(chatId);
  };
}

export const stopChatProgress = (chatId: string): void => controlsByChat.get(chatId)?.stop();
export const retryChatStart = (chatId: string): void => controlsByChat.get(chatId)?.retry();

interface StopButtonProps {
  readonly agent: string;
  readonly onStop: () => void;
}

export function StopButton({ agent, onStop }: StopButtonProps) {
  const { text } = useI18n();
  return (
    <Button
      variant="secondary"
      size="sm"
      track="chat.progress.stop"
      label={text("chat.composer.stop", { agent })}
      title={text("chat.steering.stop", { agent })}
      onClick={onStop}
    >
      {text("chat.progress.stop")}
    </Button>
  );
}
