/*
 * Pins down what stays readable after scrubbing, from the smallest piece to the whole: addresses,
 * texts, nested values, then events. The real redactText does the work under a fixed home
 * directory, so the expected strings also depend on the shared redaction rules. The last test
 * leaves scrubbing aside and calls the context filter through a stub client.
 */
import { redactText } from "@mivo/shared/redaction/report-redact";
import type { Event } from "@sentry/core";
import { describe, expect, it } from "vitest";
import {
  type ContactScrub,
  installEventContextFilter,
  MAIN_OPTIONS,
  scrubReportText,
  scrubReportUrl,
  scrubReportValue,
  scrubSentryEvent,
} from "./privacy";

const scrub: ContactScrub = (text, ownEmail) => redactText(text, "/home/ana", ownEmail);

// User, password and fragment go, while names in the query stay and lose their values. The path is
// decoded before it is scrubbed, so %20 comes out as a blank. A scheme outside the kept list hides
// the whole address.
it.each([
  ["https://ana:pw@api.example/a%20b?token=1&x=2#part", "https://api.example/a b?token=‹secret›&x=‹secret›"],
  ["file:///home/ana/letter.txt", "file:///~/letter.txt"],
  ["app:///assets/main.js", "app:///assets/main.js"],
  ["ftp://example.com/x", "‹private›"],
  ["/v1/chats?id=7#top", "/v1/chats?id=‹secret›"],
])("shortens the address %s", (address, shown) => {
  expect(scrubReportUrl(address, (text) => text.replace("/home/ana", "~"))).toBe(shown);
});

// Events and breadcrumbs can pass the scrubber more than once, so a mark it has written must come
// through a second pass unchanged. An unquoted value may contain blanks and ends at a comma or
// line break, which is why ", x" and "next" survive.
it.each([
  ["Cookie: a=b; c=d\nnext", "Cookie: ‹secret›\nnext"],
  ["run --api-key abc123 now", "run --api-key ‹secret› now"],
  ["GITHUB_PAT=abc db_password: hunter2, x", "GITHUB_PAT=‹secret› db_password: ‹secret›, x"],
  ["failed (passphrase: correct horse\nnext", "failed (passphrase: ‹secret›\nnext"],
  ['{"msg":"PASSPHRASE: correct horse"}', '{"msg":"PASSPHRASE=‹secret›"}'],
  ["GET https://x.example/a?key=1 by bob@example.com", "GET https://x.example/a?key=‹secret› by [email]"],
])("hides what is private in %j, also when it passes twice", (text, shown) => {
  const once = scrubReportText(text, scrub);
  expect(once).toBe(shown);
  expect(scrubReportText(once, scrub)).toBe(shown);
});

// This home directory has a blank in it. Were the value cut at that blank, "Lima" would stay
// readable.
it("cuts no home directory in two", () => {
  const home = "C:\\Users\\Ana Lima";
  const shown = scrubReportText(`ERROR: ${home}\\x is missing`, (text) => redactText(text, home));
  expect(shown).toBe("ERROR=‹secret› is missing");
});

it("goes by the names of fields", () => {
  // An object is remembered for the whole walk, so its second appearance becomes "[Circular]" even
  // where there is no cycle.
  const shared = { a: 1 };
  const value = {
    api_key: "x",
    input_tokens: 7,
    request_body: "x",
    chat: "hello",
    env: { MIVO_MODE: "fast", PATH: "/bin" },
    headers: { authorization: "x", pairs: [["Accept", "text/html"]] },
    list: {
      headers: [
        ["Authorization", "x"],
        ["Accept", "y"],
      ],
      other: [["Authorization", "x"]],
    },
    first: shared,
    second: shared,
    run: () => {},
    big: 2n,
  };
  // request_body and chat are missing altogether, not masked. A name and value pair in an array is
  // masked only below a field called headers, so the same pair under "other" stays as it is.
  expect(scrubReportValue(value, scrub)).toEqual({
    api_key: "‹secret›",
    input_tokens: 7,
    env: { MIVO_MODE: "fast", PATH: "‹secret›" },
    headers: { authorization: "‹secret›", pairs: [["Accept", "text/html"]] },
    list: {
      headers: [
        ["Authorization", "‹secret›"],
        ["Accept", "y"],
      ],
      other: [["Authorization", "x"]],
    },
    first: { a: 1 },
    second: "[Circular]",
    run: "[Unsupported]",
    big: "2",
  });
});

describe("events", () => {
  // Only the exit code varies. The other tags already meet the conditions for a Linux install
  // failure, so the code alone decides whether the installer's output may stay.
  const install = (code: string): Event => ({
    tags: {
      os: "linux",
      error_site: "update.install",
      update_stage: "install",
      update_install_exit_code: code,
      cpu_pressure: "immense",
    },
    contexts: {
      stderr_tail: {
        text: "E: Sub-process /usr/bin/dpkg returned an error code (1)",
        stderr_dropped_lines: 2,
      },
      machine: { cpu_busy_pct: 12.34, hostname: "ana-pc" },
      chat: { session_id: "s", prompt: "hello" },
    },
  });

  it("carry an installer's output only with its own exit code", () => {
    // MAIN_OPTIONS lets the chat context through as facts: session_id stays and the prompt goes.
    const sent = scrubSentryEvent(install("100"), scrub, MAIN_OPTIONS);
    expect(sent.tags).toMatchObject({ update_install_exit_code: "100" });
    expect(sent.tags).not.toHaveProperty("cpu_pressure");
    expect(sent.contexts).toMatchObject({
      stderr_tail: { stderr_dropped_lines: expect.any(Number) },
      machine: { cpu_busy_pct: 12.3 },
      chat: { session_id: "s" },
    });
    expect(JSON.stringify(sent)).not.toMatch(/hello|ana-pc/);

    // 126 means that the installer could not be run, so the code and its output both go. Without
    // MAIN_OPTIONS the chat context is dropped as well.
    const other = scrubSentryEvent(install("126"), scrub);
    expect(other.tags).not.toHaveProperty("update_install_exit_code");
    expect(other.contexts).toEqual({ machine: { cpu_busy_pct: 12.3 } });
  });

  it("keep the contexts of a place to that place", () => {
    // The stub only catches the listener that the filter registers, so the test can call it
    // directly.
    let filter = (_event: Event) => {};
    const client = {
      on(_hook: string, listener: typeof filter) {
        filter = listener;
      },
    };
    installEventContextFilter(client as never);
    const vad_capture = { cause: "queue_backlog", queue_length: 1, oldest_queued_ms: 1, frames_scored: 1 };
    const event: Event = {
      tags: { error_site: "voice.brainstorm" },
      contexts: { vad_capture, page_transition: { promise: "ready" }, report: {} },
      exception: {
        values: [{ value: `${"x".repeat(499)}😀`, mechanism: { type: "onunhandledrejection" } }],
      },
    };
    // The listener changes the event in place and returns nothing.
    filter(event);
    expect(event.contexts).toEqual({ vad_capture, report: {} });
    // The emoji takes two UTF-16 units, at 499 and 500. The cut at 500 leaves its first half,
    // which is removed too, so 499 characters remain.
    expect(event.exception?.values?.[0]?.value).toBe("x".repeat(499));
  });
});
