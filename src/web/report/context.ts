/*
 * Gathers the facts about the page that go along with reports: language, zoom, screen, loaded
 * record tables and, where there is one, an install diagnostic. Each call reads the page and its
 * stores anew. The variant for a given route builds on the plain one, replaces the screen and adds
 * the start failure.
 */
import { TABLES } from "@mivo/shared/records/tables";
import type { ReportContext } from "@mivo/shared/report/contract";
import { getTextLocale } from "../i18n/store";
import { screenName } from "../router/hashes";
import { parseRoute } from "../router/parse-route";
import { getConnectionResult } from "../stores/connection";
import { firstRunKnownStore, tablesLoaded } from "../stores/loaded";
import { installDiagnosticText } from "./install-diagnostic";

function shownZoom(): number {
  const zoom = Number.parseFloat(document.documentElement.style.getPropertyValue("--zoom"));
  // Without a --zoom value parseFloat gives NaN, which fails both comparisons, so the result is 1.
  // Out of range, 0.1 and 8 become 1 too, while 1.5 stays.
  return zoom >= 0.25 && zoom <= 5 ? zoom : 1;
}

/** Where the page stands, for everything that it reports. */
export function reportContext(): ReportContext {
  const install_diagnostic = installDiagnosticText();
  return {
    locale: getTextLocale(),
    zoom: shownZoom(),
    screen: screenName(parseRoute(document.location.hash).name),
    loadedTables: TABLES.filter((table) => tablesLoaded([table])),
    firstRunKnown: firstRunKnownStore.getSnapshot(),
    ...(install_diagnostic !== undefined && { install_diagnostic }),
  };
}

/** The same for a report that began on the given route, with why the Runtime did not start. */
export function reportScreenContext(where: string): ReportContext {
  const connection = getConnectionResult();
  // A connection that is absent or holds no error leaves the failure field out altogether.
  const failure = connection && "error" in connection ? connection.error : undefined;
  return {
    ...reportContext(),
    screen: screenName(where),
    ...(failure !== undefined && { runtime_start_failure: failure.slice(0, 4096) }),
  };
}
