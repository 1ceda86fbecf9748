/*
 * Supplies the English wording for setup: its step labels, the opening chat and the Mac permission
 * prompts. EN_CATALOG joins this table with the others, and the joined keys become MessageKey, so
 * a key renamed here must also change in the other languages and wherever its text is asked for.
 */
import { CONTACT_EMAIL } from "../addresses";

/**
 * The notice is a template literal, so CONTACT_EMAIL is put in once, when the module loads, and
 * callers pass nothing for it. {agent} sits in an ordinary string and stays a placeholder until
 * the text is asked for. In plain quotes, the `${CONTACT_EMAIL}` part would appear literally on
 * screen.
 */
export const EN_FIRST_RUN = {
  "firstRun.steps.label": "Setup steps",
  "firstRun.steps.signIn": "Sign in",
  "firstRun.steps.aiApps": "Your AI apps",
  "firstRun.steps.permissions": "Mac permissions",
  "firstRun.notice": `Mivo notes how you use the app and sends a report when it crashes, so we can keep it working for you. To object, email ${CONTACT_EMAIL}.`,
  "firstRun.mivo.instructions": "Help with everyday tasks",
  "firstRun.mivo.chatTitle": "Chat with Mivo",
  "firstRun.mivo.failed": "Mivo couldn’t open your chat. Try again.",
  "firstRun.coworker.chatTitle": "Chat with {agent}",
  "firstRun.permissions.title": "Set up Mac permissions",
  "firstRun.permissions.body": "Choose which permissions to grant. You can skip any.",
  "firstRun.permissions.notifications": "Alerts when a teammate needs you or finishes work.",
  "firstRun.permissions.accessibility": "Lets teammates click and type in your apps.",
  "firstRun.permissions.screenRecording": "Lets teammates take screenshots while working.",
  "firstRun.permissions.microphoneLabel": "Microphone",
  "firstRun.permissions.microphone": "Turns speech into message text.",
  "firstRun.permissions.request": "Grant access",
  "firstRun.permissions.openSettings": "System Settings",
  "firstRun.permissions.checking": "Checking…",
  "firstRun.permissions.unavailable": "Unavailable",
  "firstRun.permissions.actionFailed": "Mivo couldn’t finish that permission step. Try again or continue.",
  "firstRun.permissions.saveFailed": "Mivo couldn’t save your setup. Select Continue to try again.",
  "firstRun.permissions.restart": "Restart Mivo to apply the grant. Setup will resume here.",
  "firstRun.permissions.later":
    "You may see separate prompts for protected folders, Chrome or Edge data, specific sites, or Terminal.",
} as const;
