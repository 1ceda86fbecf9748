import { installRuntimePort } from "@mivo/shared/runtime/port";
import { accountStore } from "../account/store";
import { getTextLocale } from "../i18n/store";
import { hasCurrentAppApi } from "../stores/connection";
import { isReadOnly } from "../stores/read-only";
import { settingsStore } from "../stores/records";
import { findSession, getSessionStatus } from "../stores/sessions";
import { bridgeOf } from "./bridge";

/** Lets the shared code that calls the Runtime ask what the page knows. */
export function installPagePort(): void {
  installRuntimePort({
    isReadOnly,
    locale: getTextLocale,
    isCurrentAppApi: hasCurrentAppApi,
    sessionState: (id) => getSessionStatus(id)?.state ?? findSession(id)?.state ?? null,
    isLocalHost: () => bridgeOf()?.features.localHost,
    account: () => accountStore.getSnapshot().account,
    settings: settingsStore.getSnapshot,
  });
}
