/*
 * Times how long scrubbing blocks on four kinds of input, built once so that only the scrubbing is
 * measured.
 */
import { redactText } from "@mivo/shared/redaction/report-redact";
import { bench, describe } from "vitest";
import { scrubAttachment } from "./attachments";
import { scrubBreadcrumb, scrubReportText } from "./privacy";

const scrub = (text: string) => redactText(text, "/home/ana");

/**
 * Has a home path, a query, quotes and an assignment, so that several rules find work in each
 * repetition.
 */
const WORDS = 'GET /home/ana/x?token=1 said "no" to PATH=/usr/bin ';
const line = JSON.stringify({ ts: "2026-03-01T12:00:00.000Z", level: "info", msg: WORDS.repeat(3) });
/**
 * Rounds up and leaves the newline out of the division, so the text is at least as long as asked.
 */
const logOf = (length: number) => `${line}\n`.repeat(Math.ceil(length / line.length));
const logFile = { filename: "runtime.log", data: logOf(75_000), contentType: "text/plain" };
const piece = logOf(32_000);

/** Between these steps of a report the main process gets to its other work. */
describe("the main process stands still for", () => {
  bench("a piece of the Runtime's log", () => void scrub(piece));
  bench("the log file of a report", () => void scrubAttachment(logFile, scrub));
  bench("a breadcrumb", () => void scrubBreadcrumb({ message: WORDS.repeat(40), data: { WORDS } }, scrub));
  bench("the words of an event", () => void scrubReportText(WORDS.repeat(80), scrub));
});
