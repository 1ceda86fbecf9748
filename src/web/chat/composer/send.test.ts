import type { MivoBridge } from "@mivo/shared/bridge/members";
import { afterEach, expect, it } from "vitest";
import { setBridgeSource } from "../../device/bridge";
import { setApart, triedPart } from "../../stores/draft";
import { clearArrived, currentDraft, keepUntilSent, setDraftText } from "../../stores/drafts";
import { resetAppData } from "../../stores/lifecycle";
import { setSendFailure } from "../../stores/send-queue";
import { createDraftActions } from "../open/draft-actions";
import { composerMessage, messageToRetry } from "./send";

const CHAT = "ses_chat";
const DRAFT = `chat:${CHAT}`;

setBridgeSource({ features: {} } as unknown as MivoBridge);
afterEach(resetAppData);

function write(text: string) {
  setDraftText(DRAFT, text);
  return composerMessage(CHAT, DRAFT);
}

it("sends a message again under its key, and another one under another", () => {
  const message = write("Hello");
  void keepUntilSent(message);
  expect(write("Hello")).toBe(message);
  expect(write("Hello!").key).not.toBe(message.key);
  setSendFailure(CHAT, { code: "attachment_staging_failed", message: "" });
  expect(write("Hello").key).not.toBe(message.key);
});

it("clears what has arrived, and not what the person wrote since", () => {
  const message = write("Hello");
  void keepUntilSent(message);
  setDraftText(DRAFT, "Hello\n\nand more");
  clearArrived(DRAFT, message.key);
  expect(currentDraft(DRAFT)).toMatchObject({ text: "and more", sendKey: null });
  setDraftText(DRAFT, "Hello");
  clearArrived(DRAFT, message.key);
  expect(currentDraft(DRAFT).text).toBe("Hello");
});

it("tries again with what the person has made of a message meanwhile, so that its words go out once", () => {
  const open = { chatId: CHAT, draft: createDraftActions(DRAFT) };
  const message = write("Hello");
  void keepUntilSent(message);
  for (const text of ["Hello", "Hello\n\nand more", ""]) {
    setDraftText(DRAFT, text);
    expect(messageToRetry(open, message)).toBe(message);
  }
  setDraftText(DRAFT, "Hello Dina");
  expect(messageToRetry(open, message)).toMatchObject({ text: "Hello Dina", draftId: DRAFT });
});

it("tells a message that came back from what was written behind it", () => {
  const message = write("Hello");
  void keepUntilSent(message);
  for (const text of ["Hello", setApart("Hello"), "Hello Dina"]) {
    setDraftText(DRAFT, text);
    expect(triedPart(currentDraft(DRAFT))).toBeNull();
  }
  setDraftText(DRAFT, `${setApart("Hello")}and more`);
  const tried = triedPart(currentDraft(DRAFT));
  expect(tried).toMatchObject({ text: "Hello", sendText: "Hello" });
  expect(composerMessage(CHAT, DRAFT, tried ?? undefined)).toBe(message);
});
