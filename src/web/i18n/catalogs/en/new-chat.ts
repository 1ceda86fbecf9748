/**
 * Covers starting a chat or thread, from the first hint to each reason a start can fail. Keys are
 * flat strings whose dots are mere characters: newChat.mentionHint is a text and also the
 * beginning of newChat.mentionHint.teammate, so nested objects couldn't hold both. Failure texts
 * must match how far the start got: saveFailed says the chat has started and a retry won't start
 * another copy, whereas filesFailed, skillsFailed and draftSaveFailed say it hasn't. {engines}
 * takes one finished, already joined list, while {engine} takes a single name. The direct notes
 * differ by the usual choice: a default model, a named {model}, or Mivo's own pick.
 */
export const EN_NEW_CHAT = {
  "newChat.threadBody":
    "{agent}, the lead, reads every message, uses the project memory and brings in other teammates. To reach someone else, @mention them.",
  // Also the title of a chat without one of its own: a chat that bears it, in any language, counts as
  // untitled.
  "newChat.heading": "New chat with {agent}",
  "newChat.body":
    "Tell {agent} what you need in your own words, the way you’d ask a colleague. Or pick one of the tasks below that {agent} already knows.",
  "newChat.held": "Sending when Mivo is ready",
  "newChat.lead": "Lead",
  "newChat.searchCoworkers": "Find a teammate",
  "newChat.inThread": "In this thread",
  "newChat.bringIntoThread": "Bring into this thread",
  "newChat.noCoworkers": "No matching teammates",
  "newChat.mentionHint": "Enter mentions them. Without a mention, your message goes to {agent}, the lead.",
  "newChat.mentionHint.teammate": "Enter mentions them. Without a mention, your message goes to {agent}.",
  "newChat.mentionPlaceholder": "Message {agent}, or type @ to mention someone",
  "newChat.threadHeading": "Start a thread in {project}",
  "newChat.selectionPending.title": "Automatic AI app selection is paused",
  "newChat.ineligible.selectionPending":
    "Mivo couldn’t apply your AI app selection. Automatic selection is paused until Mivo can use only your chosen AI apps. Check your settings and try again.",
  "newChat.ineligible.autoSignIn": "Sign-in required for {engines}",
  "newChat.ineligible.title":
    "{agent} works through {engine}, but you’re not logged in to {engine} right now.",
  "newChat.ineligible.body":
    "Log in to start this chat. Or pick another AI app for this chat under the message box.",
  "newChat.ineligible.logIn": "Log in to {engine}",
  "newChat.ineligible.openEngines": "Open AI apps",
  "newChat.ineligible.disabled": "This AI app is turned off",
  "newChat.ineligible.unconnected": "This AI app is installed, but isn’t connected to Mivo yet",
  "newChat.ineligible.notInstalled": "This AI app isn’t installed",
  "newChat.ineligible.unhealthy": "This AI app isn’t responding",
  "newChat.ineligible.loggedOut": "Log in to this AI app first",
  "newChat.ineligible.rateLimited": "You’ve reached this AI app’s limit for now",
  "newChat.ineligible.missingCapability": "This AI app can’t do this work",
  "newChat.ineligible.notFound": "Mivo can’t find this AI app. Check AI apps in Settings.",
  "newChat.noEnabled.title": "No enabled AI app is available",
  "newChat.noEnabled.body": "Enable an AI app in Settings and check that you’re logged in, then try again.",
  "newChat.modelUnavailable.body":
    "Mivo couldn’t choose a model automatically. Check the AI app and model choice, then try again.",
  "newChat.modelUnavailable.engine": "Choose another model for {engine}.",
  "newChat.direct.note":
    "The choice here applies only to this chat. {agent} usually uses {engine}’s default model. Models turned off in Settings don’t appear here.",
  "newChat.direct.noteWithModel":
    "This only changes this one chat. {agent} normally uses {engine} with {model}.",
  "newChat.direct.routedNote":
    "This only changes this one chat. Mivo normally chooses an AI app for {agent}.",
  "newChat.engineChip.label": "AI app and model: {choice}",
  "newChat.engineChip.dialog": "Choose an AI app and model",
  "newChat.engineChip.failed": "Choices didn’t load",
  "newChat.engineOptions.failed.title": "Couldn’t load {agent}’s AI app choices.",
  "newChat.engineOptions.failed.body": "You can still send your message.",
  "newChat.filesFailed.title": "Mivo couldn’t read this teammate’s instructions",
  "newChat.filesFailed.body":
    "The chat hasn’t started. Try again to read the teammate’s instructions, memory and installed trained tasks.",
  "newChat.namedSkillMissing.title": "Mivo couldn’t find the trained task “{skill}”",
  "newChat.skillMissing.title": "Mivo couldn’t find a trained task for this teammate",
  "newChat.skillFolderMissing.title": "Mivo couldn’t find this teammate’s trained-task folder",
  "newChat.skillsFailed.title": "Mivo couldn’t load this teammate’s trained tasks",
  "newChat.skillsFailed.body": "The chat hasn’t started.",
  "newChat.saveFailed.title": "Mivo couldn’t save this chat",
  "newChat.saveFailed.body":
    "Your chat has started. Try again to save and open it; Mivo won’t start another copy.",
  "newChat.unavailable.title": "This chat isn’t available",
  "newChat.unavailable.body":
    "Open a project from the sidebar and choose one of its teammates to start a chat.",
  "newChat.personalFolderMissing.title": "Mivo can’t find this chat’s folder",
  "newChat.personalFolderMissing.body":
    "Your draft is still here. Mivo can create a new folder and try again.",
  "newChat.personalFolderMissing.retry": "Create folder and try again",
  "newChat.projectFolderMissing.webBody":
    "It may have been moved, renamed or deleted. Open Mivo on your computer to choose where the folder is now, then try again.",
  "newChat.projectFolderMissing.title": "Mivo can’t find this project’s folder",
  "newChat.projectFolderMissing.body":
    "It may have been moved, renamed or deleted. Choose where the folder is now, or try again once it’s back.",
  "newChat.folderFailed.title": "Mivo can’t work in this folder",
  "newChat.folderFailed.body":
    "The folder may have moved or been deleted. Choose another folder, or try again.",
  "newChat.leadSaveFailed.title": "Mivo couldn’t save the project lead",
  "newChat.leadSaveFailed.body":
    "The thread hasn’t started. Try again to save the project lead and send your message.",
  "newChat.personal.openFolder": "Open chat folder",
  "newChat.personal.openFailed": "Mivo couldn’t open this chat’s folder. Try again.",
  "newChat.draftSaveFailed.title": "Mivo couldn’t save your message",
  "newChat.draftSaveFailed.body":
    "Your chat hasn’t started. Try again to save your message and start the chat.",
} as const;
