import type { ReactNode } from "react";
import { ChatComposer } from "../composer/chat-composer";
import { useOpenChat } from "../open/open-chat";
import { ImageRecoveryBanner } from "./model-images";

/** Where the person writes in the open chat, with what keeps their message from going out. */
export function ChatMessageBox({ aside }: { readonly aside: ReactNode }) {
  const { archived } = useOpenChat().source;
  if (archived) return null;
  return (
    <>
      <ImageRecoveryBanner />
      <ChatComposer aside={aside} />
    </>
  );
}
