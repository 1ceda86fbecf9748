import type { Locale } from "@mivo/shared/i18n/locales";
import { formatMessage, type MessageArguments } from "@mivo/shared/i18n/message-format";
import { NATIVE_MESSAGES } from "@mivo/shared/i18n/messages/native";
import { SIGN_IN_PAGE_MESSAGES } from "@mivo/shared/i18n/messages/sign-in-page";

export type MainMessageKey = keyof typeof NATIVE_MESSAGES.en | keyof typeof SIGN_IN_PAGE_MESSAGES.en;

/** Every text that the main process shows or speaks. */
export const MAIN_MESSAGES: Readonly<Record<Locale, Readonly<Record<MainMessageKey, string>>>> = {
  en: { ...NATIVE_MESSAGES.en, ...SIGN_IN_PAGE_MESSAGES.en },
  "nb-NO": { ...NATIVE_MESSAGES["nb-NO"], ...SIGN_IN_PAGE_MESSAGES["nb-NO"] },
  "pt-BR": { ...NATIVE_MESSAGES["pt-BR"], ...SIGN_IN_PAGE_MESSAGES["pt-BR"] },
};

export function mainMessage(
  key: MainMessageKey,
  values: MessageArguments,
  locale: Locale,
  formatLocale: string = locale,
): string {
  return formatMessage(MAIN_MESSAGES[locale][key], values, locale, formatLocale);
}

const SHELL_LABEL_KEYS = {
  appName: "app.name",
  hiddenTitle: "tray.hiddenTitle",
  hiddenBody: "tray.hiddenBody",
  trayOpen: "tray.open",
  trayQuit: "tray.quit",
  about: "macMenu.about",
  settings: "macMenu.settings",
  hide: "macMenu.hide",
  hideOthers: "macMenu.hideOthers",
  showAll: "macMenu.showAll",
  quit: "macMenu.quit",
  fileTitle: "macMenu.fileTitle",
  newChat: "macMenu.newChat",
  newProject: "macMenu.newProject",
  closeWindow: "macMenu.closeWindow",
  editTitle: "macMenu.editTitle",
  undo: "macMenu.undo",
  redo: "macMenu.redo",
  cut: "macMenu.cut",
  copy: "macMenu.copy",
  paste: "macMenu.paste",
  selectAll: "macMenu.selectAll",
  viewTitle: "macMenu.viewTitle",
  hideSidebar: "macMenu.hideSidebar",
  showSidebar: "macMenu.showSidebar",
  actualSize: "macMenu.actualSize",
  zoomIn: "macMenu.zoomIn",
  zoomOut: "macMenu.zoomOut",
  enterFullScreen: "macMenu.enterFullScreen",
  exitFullScreen: "macMenu.exitFullScreen",
  windowTitle: "macMenu.windowTitle",
  minimise: "macMenu.minimise",
  zoom: "macMenu.zoom",
  bringAllToFront: "macMenu.bringAllToFront",
  helpTitle: "macMenu.helpTitle",
  help: "macMenu.help",
  reportProblem: "macMenu.reportProblem",
  sendFeedback: "report.feedback.title",
  badge: "notifications.badge",
} as const satisfies Readonly<Record<string, MainMessageKey>>;

type ShellLabel = keyof typeof SHELL_LABEL_KEYS;

/** `badge` is a message with a {count}; all others are shown as they are. */
export type ShellLabels = Readonly<Record<ShellLabel, string>> & { readonly locale: Locale };

/** The words of menus, tray and badge in one language. */
export function shellLabels(locale: Locale): ShellLabels {
  const labels = Object.entries(SHELL_LABEL_KEYS).map(([label, key]) => [label, MAIN_MESSAGES[locale][key]]);
  return { ...(Object.fromEntries(labels) as Record<ShellLabel, string>), locale };
}
