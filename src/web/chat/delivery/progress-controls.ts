/** What any part of the page can do about a chat's work while its screen is open. */
interface ProgressControls {
  readonly stop: () => void;
  readonly retry: () => void;
}

const controlsByChat = new Map<string, ProgressControls>();

export function registerProgressControls(chatId: string, controls: ProgressControls): () => void {
  controlsByChat.set(chatId, controls);
  return () => {
    if (controlsByChat.get(chatId) === controls) controlsByChat.delete(chatId);
  };
}

export const stopChatProgress = (chatId: string): void => controlsByChat.get(chatId)?.stop();
export const retryChatStart = (chatId: string): void => controlsByChat.get(chatId)?.retry();
