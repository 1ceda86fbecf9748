import { computerUsePushes } from "@mivo/shared/bridge/requests/computer-use";
import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect, useState } from "react";
import { bridgeOf, followBridge } from "../../device/bridge";
import { isMac } from "../../device/platform";
import { useI18n } from "../../i18n/use-i18n";
import { COMPUTER_USE_NOTICE_EVENT, readComputerUseNotice } from "../../runtime/computer-use";
import { NoteBox } from "./notes";

/** The session in whose chat the person is told what a coworker can do with the computer. */
function useNoticeSession(): string | null {
  const [session, setSession] = useState<string | null>(null);
  useEffect(() => {
    let isOver = false;
    const read = () => {
      readComputerUseNotice().then(
        (found) => isOver || setSession(found),
        (error: unknown) => reportHandledError(error, { site: "chat.computer-use-notice" }),
      );
    };
    read();
    const stop = followBridge(bridgeOf(), computerUsePushes.onComputerUseNotice, read);
    window.addEventListener(COMPUTER_USE_NOTICE_EVENT, read);
    return () => {
      isOver = true;
      stop();
      window.removeEventListener(COMPUTER_USE_NOTICE_EVENT, read);
    };
  }, []);
  return session;
}

/** Says once, in the first chat that it is for, what the coworker can do with the computer. */
export function ComputerUseNotice({ sessions }: { readonly sessions: readonly string[] }) {
  const { text } = useI18n();
  const session = useNoticeSession();
  if (session === null || !sessions.includes(session)) return null;
  const [title, body] = isMac()
    ? (["chat.computerUse.title", "chat.computerUse.body"] as const)
    : (["chat.computerUse.desktopTitle", "chat.computerUse.desktopBody"] as const);
  return <NoteBox title={text(title)} body={text(body)} />;
}
