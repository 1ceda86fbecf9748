/*
 * Checks what an event still contains when it leaves for the crash-report client. Some tests feed
 * captured events straight to `postProcessEvent` and compare the texts, frames and extras that
 * remain. Others send telemetry requests through `errorEventFor` with a hook installed, to see
 * which of them reach it. The last test follows one secret along four ways out, before and after
 * it is remembered.
 */
import { rememberSentrySecret } from "@mivo/shared/redaction/credential-policy";
import { sentryPrivacy } from "@mivo/shared/redaction/diagnostic-privacy";
import { redactJsonText } from "@mivo/shared/redaction/json-redact";
import { redactText } from "@mivo/shared/redaction/report-redact";
import { RENDERER_MESSAGE_BYTES, type TelemetryRequest } from "@mivo/shared/report/telemetry";
import { expect, it, vi } from "vitest";
import type { ExceptionValue } from "./exception-value";
import { type CrashEvent, errorEventFor, installCrashReportHook, postProcessEvent } from "./page-events";

/** An event as the crash-report client captures it. */
const captured = (...values: ExceptionValue[]): CrashEvent => ({ exception: { values } });
/**
 * The type contains `unhandledrejection`, which is what makes the code take a value for a
 * rejection.
 */
const unhandled = { type: "auto.browser.global_handlers.onunhandledrejection", handled: false };
const textOf = ({ exception }: CrashEvent) => exception?.values?.map(({ value }) => value);

it.each<[string, CrashEvent, unknown, texts: string[]]>([
  ["an uncaught error", captured({ type: "Error", value: "Ana's letter" }), undefined, ["renderer:error"]],
  [
    "a handled one",
    { ...captured({ type: "Error", value: "Ana's letter" }), tags: { error_code: "forbidden" } },
    undefined,
    ["handled:forbidden"],
  ],
  [
    "a rejected text",
    captured({ type: "UnhandledRejection", value: "Non-Error: gone", mechanism: unhandled }),
    "gone",
    ["gone"],
  ],
  [
    "a rejection and its cause",
    captured(
      {
        type: "Error",
        value: "Ana's letter",
        mechanism: { type: "chained", source: "cause", exception_id: 1, parent_id: 0 },
      },
      { type: "TypeError", value: "shown", mechanism: { ...unhandled, exception_id: 0 } },
    ),
    new TypeError("no such view", { cause: new Error("Ana's letter") }),
    ["renderer:unhandledrejection", "no such view"],
  ],
])("leaves only rejections their own text: %s", (_what, event, cause, texts) => {
  // In the chained case just the second value has the rejection's mechanism. It takes its text
  // from the rejected error itself, "no such view", and not from the captured "shown"; the cause
  // gets the category.
  expect(textOf(postProcessEvent(event, cause))).toEqual(texts);
});

it("leaves out a rejection's text that is too long, and says so", () => {
  const rejected = captured({ type: "UnhandledRejection", mechanism: unhandled });
  // The third argument switches the size limit on. The rejected value is the text itself, so the
  // captured value needs none.
  const shape = (text: string) => postProcessEvent(rejected, text, true).exception?.values?.[0];
  // "é" takes 2 bytes in UTF-8, so half as many of them fill the limit exactly. That text must
  // pass whole, and one more "x" puts it a byte over.
  const longest = "é".repeat(RENDERER_MESSAGE_BYTES / 2);
  expect(shape(longest)).toMatchObject({ type: "NonErrorRejection", value: longest });
  expect(shape(`${longest}x`)).toMatchObject({
    value: "",
    mechanism: { data: { rejection_message_omitted: true } },
  });
});

it("drops what may hold the page's data or the person's folders", () => {
  // Has both a folder path and a query; just the file name may remain, while function, line and
  // column stay as they are.
  const frame = { filename: "C:\\Users\\ana\\x.js?token=1", function: "f", lineno: 1, colno: 2 };
  const event = postProcessEvent({
    ...captured({ type: "not a class", value: "x", stacktrace: { frames: [frame] } }),
    message: "Ana's letter",
    logentry: { message: "Ana's letter" },
    extra: { __serialized__: { letter: "Ana's" }, arguments: 1 },
    debug_meta: { images: [{ code_file: "/home/ana/mivo/assets/main.js" }] },
    contexts: { page_transition: { promise: "ready" }, report: {} },
  });
  // Strict equality also fails on leftover keys, so this proves that `logentry`, `__serialized__`
  // and `page_transition` are gone. It shows as well that a type which is no class name becomes
  // "Error", and that unrelated entries such as `arguments` survive.
  expect(event).toStrictEqual({
    message: "renderer:error",
    exception: {
      values: [
        {
          type: "Error",
          value: "renderer:error",
          stacktrace: { frames: [{ ...frame, filename: "app:///x.js" }] },
        },
      ],
    },
    extra: { arguments: 1 },
    debug_meta: { images: [{ code_file: "app:///main.js" }] },
    contexts: { report: {} },
  });
});

const warning = { type: "runtime_warning", engine: "codex", engine_version: null } as const;

it.each<[string, TelemetryRequest, calls: number]>([
  ["a failure to draw", { type: "crash", kind: "render" }, 1],
  ["a hook of Codex that failed", { ...warning, code: "codex_hook_failed" }, 1],
  ["no other warning", { ...warning, code: "other" }, 0],
])("hands %s to the crash-report client", (_what, request, calls) => {
  const hook = vi.fn(() => ({ ok: true }) as const);
  const remove = installCrashReportHook(hook);
  // The warning that is not passed on gets the same answer as the others, so the call count below
  // is what tells them apart.
  expect(errorEventFor(request)).toEqual({ ok: true });
  // A log line is no error event: it gives undefined even with a hook installed, and adds nothing
  // to the count.
  expect(errorEventFor({ type: "log", message: "line" })).toBeUndefined();
  expect(hook).toHaveBeenCalledTimes(calls);
  remove();
  // Without a hook the same request gives undefined, which shows that `remove` took effect.
  expect(errorEventFor(request)).toBeUndefined();
});

it("lets a secret that was remembered once out by no road", () => {
  // Nothing but having been remembered tells that this is one.
  const secret = 'blue "otter" 7';
  const timestamp = Date.now() / 1000;
  const handled: TelemetryRequest = {
    type: "handled",
    site: "runtime.spawn",
    code: "forbidden",
    state: null,
    context: { locale: "en", zoom: 1, screen: "unknown" },
    message: `no ${secret}`,
    breadcrumbs: [{ timestamp, category: "runtime", data: { tool: "spawn", code: "x", field: secret } }],
    activity: [{ timestamp, category: "runtime", data: { tool: "spawn", code: "x", field: secret } }],
  };
  // Sends the secret out in four ways and tells for each whether it came through: as a report
  // event, as plain text, as JSON and as diagnostic data. It installs and removes its own hook, so
  // it can run twice.
  const roads = () => {
    const sent: unknown[] = [];
    const remove = installCrashReportHook((event) => {
      sent.push(event);
      return { ok: true };
    });
    errorEventFor(handled);
    remove();
    const scrub = (text: string) => redactText(text, "");
    // Covers two spellings of the secret, bare and with its quotes escaped by JSON.
    sent.push(scrub(`12:00 sent ${secret}\n12:01 sent ${JSON.stringify({ secret })}`));
    // Here the secret is both a value and a key of an object, as either could carry it.
    sent.push(redactJsonText({ notes: [secret, { [secret]: 1 }] }, scrub));
    sent.push(sentryPrivacy.scrubDiagnosticData({ notes: [secret, `a ${secret} b`] }));
    // Looks for the word inside the quotes, because the quotes around it are escaped in the JSON
    // text and the whole secret would not be found.
    return sent.map((road) => JSON.stringify(road).includes("otter"));
  };

  // The first pass has to let the secret through everywhere. Otherwise the second would prove
  // nothing about remembering, since some general pattern might have caught it.
  expect(roads()).toEqual([true, true, true, true]);
  const forget = rememberSentrySecret(secret);
  expect(roads()).toEqual([false, false, false, false]);
  // Undoes the remembering, so the secret does not affect tests that run later in the same module
  // state.
  forget();
});
