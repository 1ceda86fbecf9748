/**
 * Words the sending of a problem report or feedback, including what leaves the computer. notice
 * and noticeChat differ in one item, the chat's recent activity, so a report that carries it needs
 * noticeChat, and a change to what is sent must change both. The \n in report.prefill are real
 * line breaks: title “Save failed”, code “E1” and where “Settings” give three lines, “Error: Save
 * failed”, “Code: E1” and “Where: Settings”. sentAnyway covers a cancel that came too late, which
 * is why it still gives a {reference}.
 */
export const EN_REPORT = {
  "report.corner": "Report a problem",
  "report.this": "Report this",
  // What a report that is opened from an error begins with.
  "report.prefill": "Error: {title}\nCode: {code}\nWhere: {where}",
  "report.sentAs": "Sent as {email}, so we can reply.",
  "report.off": "Reports are turned off on this computer, so nothing can be sent.",
  "report.notice":
    "To help us fix this, Mivo sends your report to the Mivo team with a screenshot of this window, Mivo’s logs, and your setup. Passwords, keys and tokens are removed first.",
  "report.noticeChat":
    "To help us fix this, Mivo sends your report to the Mivo team with a screenshot of this window, this chat’s recent activity, Mivo’s logs, and your setup. Passwords, keys and tokens are removed first.",
  "report.contents.show": "See everything that is sent",
  "report.contents.loading": "Gathering what would be sent…",
  "report.contents.failed": "Mivo couldn’t gather this. Close it and open it again to retry.",
  "report.sentAnyway": "Your report had already left when you cancelled. Your reference is {reference}",
  "report.gathering": "Gathering diagnostics and sending your report…",
  "report.feedback.body": "Share an idea or tell us what could be better.",
  "report.feedback.what": "Your feedback",
  "report.either.title": "Send feedback or report a problem",
  "report.either.body":
    "Share an idea or tell us what went wrong. Nothing is sent until you press Send. Mivo adds its version and your computer’s system.",
  "report.either.what": "Your message",
} as const;
