import { describe, expect, it } from "vitest";
import { cutSessionTitle, MessageIdSchema, SessionIdSchema, sessionIdTime } from "./ids";

const UUID = "0192f3a1-7c4e-7abc-8def-0123456789ab";

describe("a session id", () => {
  it("tells when the session was created", () => {
    expect(sessionIdTime(`ses_${UUID}`)).toBe(0x0192f3a17c4e);
    expect(sessionIdTime(`msg_${UUID}`)).toBe(0);
  });

  it.each([
    `ses_${UUID.toUpperCase()}`,
    "ses_0192f3a1-7c4e-4abc-8def-0123456789ab",
    "ses_0192f3a1-7c4e-7abc-cdef-0123456789ab",
    ` ses_${UUID}`,
    `ses_${UUID}\n`,
    `msg_${UUID}`,
  ])("is not %j", (id) => {
    expect(SessionIdSchema.safeParse(id).success).toBe(false);
  });

  it("is not accepted as the id of a message", () => {
    expect(MessageIdSchema.safeParse(`ses_${UUID}`).success).toBe(false);
  });
});

it.each([
  ["  Tidy\r\n\r\n\u2028the invoices ", "Tidy the invoices"],
  ["a".repeat(130), "a".repeat(120)],
  [`${"a".repeat(119)} b`, `${"a".repeat(119)} `],
])("makes a title of one line from %j", (text, title) => {
  expect(cutSessionTitle(text)).toBe(title);
});
