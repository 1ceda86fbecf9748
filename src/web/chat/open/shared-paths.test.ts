import { appendSharedDocuments } from "@mivo/shared/runtime/protocol/shared-documents";
import { expect, it } from "vitest";
import { EMPTY_LOG, mergeEvents } from "../../stores/event-log";
import { eventsOf, said } from "../../stores/sample-session";
import { sharedPaths } from "./shared-paths";

it("knows the paths that a person's messages name, and no web addresses", () => {
  const named = appendSharedDocuments("Look", ["/data/a.pdf", "https://mivo.example"]);
  const { log } = mergeEvents(
    EMPTY_LOG,
    eventsOf([said("Hello", 1, { attachments: null }), said(named, 2, { person_text: "Look" })]),
  );
  expect(sharedPaths(log)).toEqual(["/data/a.pdf"]);
});
