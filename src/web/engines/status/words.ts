import type { InstallStep } from "@mivo/shared/engines/contract";
import { engineDocsUrl } from "@mivo/shared/engines/docs";
import type { Locale } from "@mivo/shared/i18n/locales";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { StatusTone } from "../../ui/badge";
import type { EngineNotice } from "../actions/operations";
import {
  type EngineAction,
  type EngineSetupPhase,
  type EngineStatus,
  type EngineStatusRow,
  isEngineReady,
  isVibeEngine,
} from "./rows";

// How the status of an AI app is put into words. Texts that name the app take its name as {engine}.

export const ENGINE_STATUS_KEYS = {
  loading: "engines.status.loading",
  inUse: "engines.status.inUse",
  ready: "engines.status.notInUse",
  loggedOut: "engines.status.loggedOut",
  installing: "engines.status.installing",
  finishing: "engines.status.finishing",
  notInstalled: "engines.status.notInstalled",
  unconnected: "engines.status.unconnected",
  unchecked: "engines.status.unchecked",
  unsupported: "engines.status.unsupported",
  policyBlocked: "engines.status.unavailable",
  prerequisite: "engines.status.prerequisite",
} as const satisfies Readonly<Record<EngineStatus, MessageKey>>;

const ENGINE_STATUS_TONES: Readonly<Partial<Record<EngineStatus, StatusTone>>> = {
  inUse: "working",
  loggedOut: "needs",
  prerequisite: "needs",
};
export const engineStatusTone = (status: EngineStatus): StatusTone =>
  ENGINE_STATUS_TONES[status] ?? "neutral";

export const ENGINE_ACTION_KEYS = {
  install: "engines.action.install",
  logIn: "engines.action.logIn",
  openBrowser: "engines.action.openBrowserAgain",
  checkAgain: "engines.action.checkAgain",
} as const satisfies Readonly<Record<EngineAction, MessageKey>>;

/** What both lines say in the same words. */
const SHARED_LINES: Readonly<Partial<Record<EngineStatus, MessageKey>>> = {
  policyBlocked: "engines.detail.copilotPolicy",
  loading: "engines.status.loading",
  prerequisite: "engines.antigravity.prerequisite",
  unsupported: "engines.detail.unsupported",
  finishing: "engines.detail.finishing",
  unconnected: "engines.detail.unconnected",
};

const waitingKey = ({ id }: EngineStatusRow): MessageKey =>
  id === "antigravity" ? "engines.antigravity.starting" : "setup.chooseEngines.state.waitingForLogin";

const SHORT_LINES = {
  installing: "setup.chooseEngines.state.installing",
  ready: "engines.status.notInUse",
  inUse: "engines.status.inUse",
  loggedOut: "setup.chooseEngines.state.loggedOut",
  unchecked: "setup.chooseEngines.state.unchecked",
  notInstalled: "setup.chooseEngines.state.notInstalled",
} as const satisfies Readonly<Partial<Record<EngineStatus, MessageKey>>>;

const sharedLine = ({ status, refusesWork }: EngineStatusRow): MessageKey | undefined =>
  status === "unchecked" && refusesWork ? "engines.detail.refusesWork" : SHARED_LINES[status];

/** The line below the app's name while somebody chooses their apps. */
export const engineStatusKey = (row: EngineStatusRow): MessageKey =>
  sharedLine(row) ?? (row.waiting ? waitingKey(row) : SHORT_LINES[row.status as keyof typeof SHORT_LINES]);

/** The line that says more, for the settings. */
export function engineDetailStatus(row: EngineStatusRow): MessageKey {
  const shared = sharedLine(row);
  if (shared) return shared;
  if (row.waiting) return waitingKey(row);
  switch (row.status) {
    case "installing":
      return "engines.detail.installing";
    case "unchecked":
      return "engines.detail.unchecked";
    case "notInstalled":
      return row.id === "opencode" ? "engines.detail.multiProvider" : "engines.detail.needsAccount";
    case "loggedOut":
      return isVibeEngine(row) ? "engines.status.loggedOut" : "engines.detail.logIn";
    default:
      return "engines.detail.signedIn";
  }
}

/** On a badge, an app is in use once the person has chosen it and it has a model left. */
export function engineBadgeStatus(row: EngineStatusRow, chosen: boolean, modelsOff: boolean): EngineStatus {
  if (!isEngineReady(row)) return row.status;
  return chosen && !modelsOff ? "inUse" : "ready";
}

/** Whether the person switched off every model of the app; until its models are read, the Runtime's word counts. */
export function allModelsOff(
  { modelsOff = false }: Pick<EngineStatusRow, "modelsOff">,
  models: readonly { readonly id: string }[] | undefined,
  disabled: readonly string[] = [],
): boolean {
  return models?.length ? models.every(({ id }) => disabled.includes(id)) : modelsOff;
}

/** What is going on while an app is installed, or what is left to the person. */
export function engineInstallNote(
  { status }: EngineStatusRow,
  step: InstallStep | undefined,
  notice: EngineNotice | undefined,
): Extract<MessageKey, `engines.install.${string}`> | null {
  if (step === "browser") {
    if (status !== "notInstalled" && status !== "unchecked") return null;
    if (notice === "checkedNotFound") return "engines.install.checkedNotFound";
    return notice === "downloadFailed" ? "engines.install.browserDownloadFailed" : "engines.install.browser";
  }
  return step && status === "installing" ? `engines.install.${step}` : null;
}

interface SetupCopy {
  readonly title: MessageKey;
  readonly body: MessageKey;
  readonly footer: MessageKey;
}

const CHOICE = {
  body: "setup.chooseEngines.bodyPro",
  footer: "setup.chooseEngines.footerTrial",
} as const;

export const ENGINE_SETUP_COPY: Readonly<Record<EngineSetupPhase, SetupCopy>> = {
  checking: { title: "setup.checking.title", ...CHOICE },
  detected: { title: "setup.chooseEngines.titleTrial", ...CHOICE },
  missing: { title: "setup.missing.title", body: "setup.missing.body", footer: "setup.missing.footer" },
  unconnected: {
    title: "setup.unconnected.title",
    body: "setup.unconnected.body",
    footer: CHOICE.footer,
  },
  loggedOut: {
    title: "setup.loggedOut.title",
    body: "setup.loggedOut.body",
    footer: "setup.loggedOut.footer",
  },
};

/** The guide to signing in, for apps that can't be signed in from here alone. */
export const signInGuideLink = ({ signInGuide }: EngineStatusRow, locale: Locale): string | null =>
  signInGuide === undefined ? null : engineDocsUrl(signInGuide, locale);
