/*
 * Follows two dictations through a bridge that records each action, to check that the second waits
 * until the first has its text in its draft, and that a deleted chat has its dictation cancelled.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { chatDraftKey } from "@mivo/shared/records/draft";
import { afterEach, expect, it, vi } from "vitest";
import { setBridgeSource } from "../device/bridge";
import { currentDraft } from "../stores/drafts";
import { notifyRecordGone } from "../stores/lifecycle";
import { dictationInto, finishDictations } from "./dictations";

vi.mock("./sound", () => ({
  captureMicrophone: async () => ({ stop: async () => {} }),
  playDictationChime() {},
}));
afterEach(() => setBridgeSource(null));

const START = { text: "", start: 0, end: 0 };

it("writes down what was said in one chat before it listens in the next, and nothing in one that is gone", async () => {
  const asked: string[] = [];
  let recognise = () => {};
  const recognised = new Promise<void>((resolve) => {
    recognise = resolve;
  });
  setBridgeSource({
    features: { localHost: true },
    async dictationSpeech({ action }: { readonly action: string }) {
      asked.push(action);
      // Holds back the words of the first dictation until the test lets go, which keeps the second
      // one in "preparing".
      if (action === "finish") await recognised;
      return { ok: true, text: action === "finish" ? "words" : "" };
    },
    onDictationSpeechCancel: () => () => {},
  } as unknown as MivoBridge);

  const [one, next] = ["ses_1", "ses_2"].map(chatDraftKey) as [string, string];
  const first = dictationInto(one);
  const leave = first.show(() => {});
  await first.start(START);
  // Leaving while it listens finishes the dictation and does not cancel it, so its text is still
  // to come.
  leave();
  const second = dictationInto(next);
  const starting = second.start(START);
  await vi.waitFor(() => expect(asked).toEqual(["begin", "finish"]));
  // The first is still under way, so its draft gives the same object again and not a new one.
  expect([dictationInto(one), second.getSnapshot()]).toEqual([first, "preparing"]);
  recognise();
  await starting;
  expect([currentDraft(one).text, second.getSnapshot()]).toEqual(["words", "listening"]);

  // Ends the second dictation with "cancel" where "finish" would have written into the draft.
  notifyRecordGone("chats", "ses_2");
  await finishDictations();
  expect([asked, currentDraft(next).text]).toEqual([["begin", "finish", "begin", "cancel"], ""]);
});
