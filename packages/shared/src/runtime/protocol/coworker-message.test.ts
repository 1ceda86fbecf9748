/*
 * Checks how a coworker's message is split into sender, subject and body, and which texts are read
 * as no such message.
 */
import { expect, it } from "vitest";
import { readCoworkerMessage } from "./coworker-message";
import { newUuidV7 } from "./ids";

const session = `ses_${newUuidV7()}`;
const header = (message: string) => `[mivo message ${message} from ${session} (Bo), kind report] `;
const known = header(`msg_${newUuidV7()}`);

// `msg_1` fits the header's pattern but is no valid message id; `See` fails because the header
// must open the text.
it.each([
  [`${known}Sales\r\n\r\nAll is well.\n\nBye`, { subject: "Sales", body: "All is well.\n\nBye" }],
  [`${known}Just this`, { subject: "Just this", body: "" }],
  [`${header("msg_1")}Hi`, null],
  [`See ${known}Hi`, null],
])("reads who sent %j", (text, message) => {
  const read = readCoworkerMessage(text);
  if (message) expect(read).toMatchObject({ sessionId: session, ...message });
  else expect(read).toBeNull();
});
