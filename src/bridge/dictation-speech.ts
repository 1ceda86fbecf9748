import type { Listen, MivoBridge } from "@mivo/shared/bridge/members";

/** Tells the page which recording the main process ended by itself; other messages of the channel are dropped. */
export const onDictationSpeechCancel =
  (listen: Listen): MivoBridge["onDictationSpeechCancel"] =>
  (listener) =>
    listen(async (body) => {
      const { DictationSpeechCancellation } = await import("./checks");
      const { data } = DictationSpeechCancellation.safeParse(body);
      if (data) listener(data.sessionId);
    });
