import { TABLES } from "@mivo/shared/records/tables";
import type { ReportContext } from "@mivo/shared/report/contract";
import { getTextLocale } from "../i18n/store";
import { screenName } from "../router/hashes";
import { parseRoute } from "../router/parse-route";
import { firstRunKnownStore, tablesLoaded } from "../stores/loaded";
import { installDiagnosticText } from "./install-diagnostic";

function shownZoom(): number {
  const zoom = Number.parseFloat(document.documentElement.style.getPropertyValue("--zoom"));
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
