import { installRuntimePort } from "@mivo/shared/runtime/calling/port";
import { bridgeOf } from "../device/bridge";
import { getTextLocale } from "../i18n/store";
import { accountStore } from "../stores/account";
import { hasCurrentAppApi } from "../stores/connection";
import { settingsStore } from "../stores/records";
import { sessionState } from "../stores/sessions";
import { isReadOnly } from "../ui/read-only";

/** Lets the shared code that calls the Runtime ask what the page knows. */
export function installPagePort(viewsAvailable: () => boolean): void {
  installRuntimePort({
    viewsAvailable,
    isReadOnly,
    locale: getTextLocale,
    isCurrentAppApi: hasCurrentAppApi,
    sessionState: (id) => sessionState(id) ?? null,
    isLocalHost: () => bridgeOf()?.features.localHost,
    account: () => accountStore.getSnapshot().account,
    settings: settingsStore.getSnapshot,
  });
}
