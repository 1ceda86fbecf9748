// Every way between the page and the main process, by name. The bridge, the handlers and the page all
// take their names from here; nothing is imported, so that the bridge script stays small.

// Runtime connection and power
export const CONNECTION_CHANNEL = "mivo:connection";
export const RECONNECT_CHANNEL = "mivo:reconnect";
export const CONNECTION_PROGRESS_CHANNEL = "mivo:connection-progress";
export const POWER_EVENT_CHANNEL = "mivo:power-event";
export const POWER_STAMPS_CHANNEL = "mivo:power-stamps";
export const VIEW_FRAME_REGISTER_CHANNEL = "mivo:view-frame-register";
export const VIEW_FRAME_REVOKE_CHANNEL = "mivo:view-frame-revoke";

// Account, marketplace and connectors
export const ACCOUNT_CHANNEL = "mivo:account";
export const ACCOUNT_EVENT_CHANNEL = "mivo:account-event";
export const MARKETPLACE_CHANNEL = "mivo:marketplace";
export const MARKETPLACE_EXPORT_CHANNEL = "mivo:marketplace-export";
export const CONNECTOR_CLIPBOARD_CHANNEL = "mivo:connector-clipboard";
export const PROJECT_SECRETS_CHANNEL = "mivo:project-secrets";

// Folders, files and terminal
export const PICK_FOLDER_CHANNEL = "mivo:pick-folder";
export const INSPECT_FOLDER_CHANNEL = "mivo:inspect-folder";
export const DROPPED_FOLDER_CHANNEL = "mivo:dropped-folder";
export const NETWORK_FOLDER_CHANNEL = "mivo:network-folder";
export const OPEN_FOLDER_CHANNEL = "mivo:open-folder";
export const OPEN_LOCAL_PATH_CHANNEL = "mivo:open-local-path";
export const PICK_DOCUMENTS_CHANNEL = "mivo:pick-documents";
export const DOCUMENTS_FOLDER_CHANNEL = "mivo:documents-folder";
export const ALLOW_YOLO_CHANNEL = "mivo:allow-yolo";
export const OPEN_CODE_TERMINAL_CHANNEL = "mivo:open-code-terminal";

// Window, menus, notifications and locale
export const WINDOW_CONTROL_CHANNEL = "mivo:window-control";
export const WINDOW_RAIL_CHANNEL = "mivo:window-rail";
export const WINDOW_STATE_CHANNEL = "mivo:window-state";
export const MENU_COMMAND_CHANNEL = "mivo:menu-command";
export const NOTIFY_CHANNEL = "mivo:notify";
export const BADGE_CHANNEL = "mivo:badge";
export const NOTIFICATION_CLICK_CHANNEL = "mivo:notification-click";
export const LOCALE_CHANNEL = "mivo:set-locale";
export const LOGIN_ITEM_CHANNEL = "mivo:set-login-item";
export const MAC_PERMISSIONS_CHANNEL = "mivo:mac-permissions";

// Application, updates and diagnostics
export const APP_VERSION_CHANNEL = "mivo:app-version";
export const BUILD_STATUS_CHANNEL = "mivo:build-status";
export const UPDATE_STATUS_CHANNEL = "mivo:update-status";
export const UPDATE_INSTALL_CHANNEL = "mivo:update-install";
export const UPDATE_READY_CHANNEL = "mivo:update-ready";
export const MOVE_TO_STABLE_CHANNEL = "mivo:move-to-stable";
export const TELEMETRY_CHANNEL = "mivo:telemetry";
export const SAVE_DRAFTS_CHANNEL = "mivo:save-drafts";
export const KEEP_DRAFTS_CHANNEL = "mivo:keep-drafts";
export const KEPT_DRAFTS_CHANNEL = "mivo:kept-drafts";
export const LOSE_DRAFTS_CHANNEL = "mivo:lose-drafts";
export const CRASH_EVENT_CHANNEL = "mivo:crash-event";
export const REPORT_INFO_CHANNEL = "mivo:report-info";
export const REPORT_CONTENTS_CHANNEL = "mivo:report-contents";
export const REPORT_DISCARD_CHANNEL = "mivo:report-discard";
export const REPORT_SCREENSHOT_CHANNEL = "mivo:report-screenshot";
export const HEALTH_SNAPSHOT_CHANNEL = "mivo:health-snapshot";

// AI apps, relay, computer use, dictation and voice
export const ENGINE_INSTALL_CHANNEL = "mivo:engine-install";
export const ENGINE_LOGIN_CHANNEL = "mivo:engine-login";
export const ENGINE_STATUS_CHANNEL = "mivo:engine-status";
export const ENGINE_LOGIN_OUTPUT_CHANNEL = "mivo:engine-login-output";
export const ENGINE_INSTALL_STEP_CHANNEL = "mivo:engine-install-step";
export const RELAY_STATUS_CHANNEL = "mivo:relay-status";
export const RELAY_LOGIN_CHANNEL = "mivo:relay-login";
export const RELAY_LOGOUT_CHANNEL = "mivo:relay-logout";
export const RELAY_VERIFICATION_CHANNEL = "mivo:relay-verification";
export const COMPUTER_USE_CHANNEL = "mivo:computer-use";
export const DICTATION_CHANNEL = "mivo:dictation";
export const DICTATION_SPEECH_CHANNEL = "mivo:dictation-speech";
export const VOICE_CHANNEL = "mivo:voice";

/** Prefix of the page process's argument that carries the application's return scheme, or nothing after it. */
export const CONNECTOR_RETURN_SCHEME_ARGUMENT = "--mivo-connector-return-scheme=";

/**
 * A request channel carries one payload (or none) from the page and one reply back; a push channel
 * carries bodies from the main process to every page. Each is named with the bridge member that uses it.
 */
interface ChannelUse {
  readonly request?: string;
  readonly push?: `on${string}`;
}

export const CHANNELS = {
  [CONNECTION_CHANNEL]: { request: "connection" },
  [RECONNECT_CHANNEL]: { request: "reconnect" },
  [CONNECTION_PROGRESS_CHANNEL]: { request: "connectionProgress" },
  [POWER_EVENT_CHANNEL]: { push: "onPowerEvent" },
  [POWER_STAMPS_CHANNEL]: { request: "powerStamps" },
  [VIEW_FRAME_REGISTER_CHANNEL]: { request: "registerViewFrame" },
  [VIEW_FRAME_REVOKE_CHANNEL]: { request: "revokeViewFrame" },
  [ACCOUNT_CHANNEL]: { request: "account" },
  [ACCOUNT_EVENT_CHANNEL]: { push: "onAccountEvent" },
  [MARKETPLACE_CHANNEL]: { request: "marketplace" },
  [MARKETPLACE_EXPORT_CHANNEL]: { request: "marketplaceExport" },
  [CONNECTOR_CLIPBOARD_CHANNEL]: { request: "connectorClipboard" },
  [PROJECT_SECRETS_CHANNEL]: { request: "projectSecrets" },
  [PICK_FOLDER_CHANNEL]: { request: "pickFolder" },
  [INSPECT_FOLDER_CHANNEL]: { request: "inspectFolder" },
  [DROPPED_FOLDER_CHANNEL]: { request: "droppedFolder" },
  [NETWORK_FOLDER_CHANNEL]: { request: "networkFolder" },
  [OPEN_FOLDER_CHANNEL]: { request: "openFolder" },
  [OPEN_LOCAL_PATH_CHANNEL]: { request: "openLocalPath" },
  [PICK_DOCUMENTS_CHANNEL]: { request: "pickDocuments" },
  [DOCUMENTS_FOLDER_CHANNEL]: { request: "documentsFolder" },
  [ALLOW_YOLO_CHANNEL]: { request: "allowYolo" },
  [OPEN_CODE_TERMINAL_CHANNEL]: { request: "openCodeTerminal" },
  [WINDOW_CONTROL_CHANNEL]: { request: "windowControl" },
  [WINDOW_RAIL_CHANNEL]: { request: "setRail" },
  [WINDOW_STATE_CHANNEL]: { push: "onWindowState" },
  [MENU_COMMAND_CHANNEL]: { push: "onMenuCommand" },
  [NOTIFY_CHANNEL]: { request: "notify" },
  [BADGE_CHANNEL]: { request: "setBadge" },
  [NOTIFICATION_CLICK_CHANNEL]: { push: "onNotificationClick" },
  [LOCALE_CHANNEL]: { request: "setLocale" },
  [LOGIN_ITEM_CHANNEL]: { request: "setLoginItem" },
  // Offered by the bridge on macOS only.
  [MAC_PERMISSIONS_CHANNEL]: { request: "macPermissions" },
  [APP_VERSION_CHANNEL]: { request: "appVersion" },
  [BUILD_STATUS_CHANNEL]: { request: "buildStatus" },
  [UPDATE_STATUS_CHANNEL]: { request: "updateStatus" },
  [UPDATE_INSTALL_CHANNEL]: { request: "installUpdate" },
  [UPDATE_READY_CHANNEL]: { push: "onUpdateReady" },
  [MOVE_TO_STABLE_CHANNEL]: { request: "moveToStable" },
  [TELEMETRY_CHANNEL]: { request: "telemetry" },
  // Mivo quits, and waits a moment until the page answers that what was typed is saved.
  [SAVE_DRAFTS_CHANNEL]: { request: "draftsSaved", push: "onSaveDrafts" },
  [KEEP_DRAFTS_CHANNEL]: { request: "keepDrafts" },
  [KEPT_DRAFTS_CHANNEL]: { request: "keptDrafts" },
  [LOSE_DRAFTS_CHANNEL]: { request: "mayLoseDrafts" },
  // The page's crash-report client: errors and crashes take this way and no other.
  [CRASH_EVENT_CHANNEL]: { request: "crashEvent" },
  [REPORT_INFO_CHANNEL]: { request: "reportInfo" },
  [REPORT_CONTENTS_CHANNEL]: { request: "reportContents" },
  [REPORT_DISCARD_CHANNEL]: { request: "reportDiscard" },
  [REPORT_SCREENSHOT_CHANNEL]: { request: "reportScreenshot" },
  [HEALTH_SNAPSHOT_CHANNEL]: { request: "healthSnapshot" },
  [ENGINE_INSTALL_CHANNEL]: { request: "engineInstall" },
  [ENGINE_LOGIN_CHANNEL]: { request: "engineLogin" },
  [ENGINE_STATUS_CHANNEL]: { request: "engineStatus" },
  [ENGINE_LOGIN_OUTPUT_CHANNEL]: { push: "onEngineLoginOutput" },
  [ENGINE_INSTALL_STEP_CHANNEL]: { push: "onEngineInstallStep" },
  [RELAY_STATUS_CHANNEL]: { request: "relayStatus" },
  [RELAY_LOGIN_CHANNEL]: { request: "relayLogin" },
  [RELAY_LOGOUT_CHANNEL]: { request: "relayLogout" },
  [RELAY_VERIFICATION_CHANNEL]: { push: "onRelayVerification" },
  [COMPUTER_USE_CHANNEL]: { request: "computerUse", push: "onComputerUseNotice" },
  [DICTATION_CHANNEL]: { request: "dictation", push: "onDictation" },
  [DICTATION_SPEECH_CHANNEL]: { request: "dictationSpeech", push: "onDictationSpeechCancel" },
  [VOICE_CHANNEL]: { request: "voice", push: "onVoice" },
} as const satisfies Record<string, ChannelUse>;

export type Channel = keyof typeof CHANNELS;
export type RequestChannel = {
  [C in Channel]: (typeof CHANNELS)[C] extends { readonly request: string } ? C : never;
}[Channel];
/** The bridge members that ask the main process for something. */
export type RequestMember = Extract<(typeof CHANNELS)[Channel], { readonly request: string }>["request"];
/** The bridge members that bring what the main process tells by itself. */
export type PushMember = Extract<(typeof CHANNELS)[Channel], { readonly push: string }>["push"];
export type PushChannel = {
  [C in Channel]: (typeof CHANNELS)[C] extends { readonly push: string } ? C : never;
}[Channel];

/** The channels that need exactly one handler in the main process. */
export const REQUEST_CHANNELS = (Object.keys(CHANNELS) as Channel[]).filter(
  (channel): channel is RequestChannel => "request" in CHANNELS[channel],
);
