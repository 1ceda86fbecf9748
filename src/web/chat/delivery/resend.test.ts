import type { Chat } from "@mivo/shared/records/chat";
import { appendSharedDocuments } from "@mivo/shared/runtime/protocol/shared-documents";
import { afterEach, expect, it } from "vitest";
import { resetAppData } from "../../stores/lifecycle";
import { putCachedRecord } from "../../stores/records";
import { eventsOf, SESSION, said } from "../../stores/sample-session";
import { appendSessionEvents } from "../../stores/session-events";
import { sentFiles } from "../attachments/sent-files";
import { outgoingUserMessage, uniqueOutgoing } from "../transcript/model/events";
import { resendOptions } from "./resend";
import { writeMessage } from "./write-message";

afterEach(resetAppData);

const withFile = appendSharedDocuments("Read this", ["/data/a.pdf"]);

it.each([
  ["with files", withFile, { author: "person", person_text: "Read this" }, ["Read this", "/data/a.pdf"]],
  ["that ran a task", "Run it\n\nReply language: English", { author: "task" }, ["Run it"]],
  ["of Mivo's own", "Introduce yourself", { author: "app" }, []],
] as const)("shows a first message %s as before when it is sent again", (_, text, more, shown) => {
  const value = { coworker_id: "ada", active_session_id: SESSION, session_ids: [SESSION] };
  putCachedRecord({ table: "chats", id: SESSION, value: value as unknown as Chat });
  appendSessionEvents(SESSION, [...eventsOf([said(text, 1, more)])]);
  const message = writeMessage(SESSION, text, resendOptions(SESSION));
  const entry = { id: 1, message, queued: false, afterDones: 0, sentDones: 0 };
  const bubbles = uniqueOutgoing([entry]).map(outgoingUserMessage);
  expect(
    bubbles.flatMap((bubble) => [
      bubble.personText ?? bubble.text,
      ...sentFiles(bubble).map(({ target }) => target),
    ]),
  ).toEqual(shown);
});
