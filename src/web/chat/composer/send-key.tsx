import { type KeyboardEvent, useCallback } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { useStoreSelector } from "../../hooks/use-store";
import { settingsStore } from "../../stores/records";
import { trackUsage } from "../../telemetry/usage";
import { pressedKey } from "../../ui/keys";
import { useCompactHeader } from "../../ui/page-chrome";

/** What Enter alone does in a message box. */
export type EnterKeyMode = "send" | "newline";

export function useEnterKeyMode(): EnterKeyMode {
  const chosen = useStoreSelector(settingsStore, (settings) => settings?.enter_key ?? null);
  // A phone's keyboard has no other key for a new line.
  const isPhone = useCompactHeader();
  return chosen ?? (isPhone ? "newline" : "send");
}

type EnterPress = Pick<KeyboardEvent, "key" | "keyCode" | "shiftKey" | "ctrlKey" | "metaKey"> & {
  readonly nativeEvent: Pick<KeyboardEvent["nativeEvent"], "isComposing" | "repeat">;
};

export function isSendKey(press: EnterPress, mode: EnterKeyMode): boolean {
  if (pressedKey(press) !== "Enter" || press.nativeEvent.repeat) return false;
  return press.ctrlKey || press.metaKey || (mode === "send" && !press.shiftKey);
}

interface SendKeyOptions {
  /** The key is taken, but nothing is sent. */
  readonly blocked: boolean;
  readonly onSend: () => void;
}

export function useSendKey({ blocked, onSend }: SendKeyOptions) {
  const mode = useEnterKeyMode();
  const send = useStableCallback(onSend);
  const keySend = useCallback(
    (event: KeyboardEvent<HTMLTextAreaElement>) => {
      if (!isSendKey(event, mode)) return;
      event.preventDefault();
      if (blocked) return;
      trackUsage("action", "chat.composer.send");
      send();
    },
    [mode, blocked, send],
  );
  return { mode, keySend };
}
