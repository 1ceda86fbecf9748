import { joinStops } from "@mivo/shared/stores/join-stops";
import type { HostPage } from "../host";

/** Calls the listener once the page no longer shows the document that it shows now. */
export function whenPageLeaves(page: HostPage, listener: () => void): () => void {
  const stops = [
    page.on("destroyed", listener),
    page.on("process-gone", listener),
    page.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument) listener();
    }),
  ];
  return joinStops(stops);
}
