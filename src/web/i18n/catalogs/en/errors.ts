/**
 * Turns failures into English titles and bodies, with the errors.command keys mostly built around
 * an error code and narrower variants adding a suffix such as .start. Limit messages come in
 * pairs: resetsAt takes only {time}, while resetsOn also needs {date}. The several variants take
 * {engines} in the title and speak of the first limit to reset. In queueFull, a count of 1 reads
 * "1 message" and 4 reads "4 messages". The unknown title names {code} without showing it: a code
 * such as "abc" matches no branch and falls to other, and only the literal value "hidden" would
 * print the code.
 */
export const EN_ERRORS = {
  "errors.engine.rateLimited.quota.title": "{engine} is out of quota",
  "errors.engine.rateLimited.quota.backOn": "Quota is back on {date} at {time}.",
  "errors.engine.rateLimited.quota.backAt": "Quota is back at {time}.",
  "errors.engine.rateLimited.quota.alternatives": "You can use {engines} now.",
  "errors.command.claude_update_required.title": "Claude Code needs an update",
  "errors.command.claude_update_required.body":
    "This chat needs Claude Code 2.1.295 or later to apply its folder limits.",
  "errors.command.attachmentStaging.body":
    "Mivo couldn’t prepare the attachments. Your message wasn’t sent. Try again.",
  "errors.command.attachmentRunnerUpdate.body":
    "Update Mivo on the computer that runs this chat to send this file.",
  "errors.command.attachmentOriginalFolder.body":
    "Choose the original folder for this chat, then try sending again.",
  "errors.command.attachmentCopyUnreadable.body":
    "Mivo couldn’t read its copy of this file. Your message wasn’t sent. Remove the file and attach it again.",
  "errors.command.attachmentDestinationUnwritable.body":
    "Mivo couldn’t make a copy of an attachment, so your message wasn’t sent. Your attachments are still in the draft. Try again.",
  "errors.command.onboarding_required.title": "Finish setting up your Mivo account",
  "errors.command.onboarding_required.body":
    "Finish setting up your Mivo account first: open the Mivo desktop app and sign in, then try again.",
  "errors.command.auto_model_frontier.title": "Choose a model for this teammate",
  "errors.command.auto_model_frontier.body":
    "Mivo couldn’t find a suitable model automatically. The AI app’s default model is a frontier model, which Auto won’t use. Choose a model on {agent}’s profile, then try again.",
  "errors.folder.title": "Mivo couldn’t use that folder",
  "errors.folder.network":
    "This folder is on a network drive. Mivo works only with folders on this computer.",
  "errors.folder.unreadable":
    "Mivo couldn’t read this folder. Choose the target folder directly if you picked a shortcut or link. Otherwise, choose another folder.",
  "errors.folder.notFolder": "Please drop a folder, not a file.",
  "errors.folder.openFailed": "Mivo couldn’t open this folder on your computer. Please try again.",
  "errors.folder.moved": "This folder isn’t there anymore. It may have been moved, renamed or deleted.",
  "errors.folder.refused": "Mivo only opens a project’s own folder.",
  "errors.folder.failed": "Something went wrong choosing a folder. Please try again.",
  "errors.folder.forbidden":
    "Mivo on your computer can’t open this folder from the browser. Please choose another one.",
  "errors.folder.missing": "This folder isn’t there anymore. Please choose another one.",
  "errors.folder.chooseAgain": "Choose folder",
  "errors.signIn.failed": "Signing in didn’t finish. Please try again.",
  "errors.signIn.emailRequired":
    "Make an email visible and verified with your sign-in provider, then sign in again.",
  "errors.signIn.secureStorage":
    "Mivo needs your system’s secure storage to save your sign-in. Enable it and try again.",
  "errors.signIn.title": "Sign-in didn’t finish",
  "errors.screen.title": "Mivo couldn’t show this screen",
  "errors.appData.title": "Mivo couldn’t open your setup",
  "errors.appData.body":
    "Your saved setup is still unavailable. Try again or report the problem so we can help.",
  "errors.runtimeOutdated.title": "Update Mivo",
  "errors.runtimeOutdated.body":
    "The part of Mivo that runs in the background on this computer is older than this app. Update Mivo, then try again.",
  "errors.runtimeOutdated.update": "Update Mivo",
  "errors.runtime.startFailed.title": "Mivo couldn’t start",
  "errors.runtime.startFailed.body":
    "Something on this computer stopped Mivo from starting in the background. Please try again. If it keeps happening, restart your computer.",
  "errors.outOfResources.disk.title": "Your computer is out of disk space",
  "errors.outOfResources.disk.body": "Free some space, then try again.",
  "errors.outOfResources.memory.title": "Your computer is low on memory",
  "errors.outOfResources.memory.body": "Close some apps, then try again.",
  "errors.engine.rateLimited.title": "You’ve reached your {engine} limit for now",
  "errors.engine.rateLimited.body":
    "Your {engine} plan only allows so much use at a time. {agent} can carry on once the limit resets. Then send a message.",
  "errors.engine.rateLimited.resetsAt": "It resets at {time}.",
  "errors.engine.rateLimited.resetsOn": "It resets on {date} at {time}.",
  "errors.engine.rateLimited.start.body":
    "Your {engine} plan only allows so much use at a time. {agent} can start once the limit resets.",
  "errors.engine.rateLimited.several.title": "You’ve reached your limits in {engines} for now",
  "errors.engine.rateLimited.several.body":
    "Each plan only allows so much use at a time. {agent} can carry on once one of the limits resets. Then send a message.",
  "errors.engine.rateLimited.several.resetsAt": "The first limit resets at {time}.",
  "errors.engine.rateLimited.several.resetsOn": "The first limit resets on {date} at {time}.",
  "errors.engine.rateLimited.several.start.body":
    "Each plan only allows so much use at a time. {agent} can start once one of the limits resets.",
  "errors.queueFull.title": "{agent} has {count, plural, one {# message} other {# messages}} to get through",
  "errors.queueFull.body":
    "{agent} reads them one at a time, in order. Please wait a little before sending more.",
  "errors.session.stopped.title": "{agent} stopped before finishing.",
  "errors.session.stopped.body":
    "Nothing is lost: everything up to the last step is saved. Send a message to let {agent} carry on.",
  "errors.command.folderMissing.title": "Mivo can’t find this project’s folder",
  "errors.command.folderMissing.body":
    "It may have been moved, renamed or deleted. Choose where the folder is now, then send your message again. {agent} keeps this chat’s history.",
  "errors.command.folderMissing.webBody":
    "It may have been moved, renamed or deleted. Open Mivo on your computer to choose where the folder is now, then send your message again.",
  "errors.command.invalid_params.title": "Mivo couldn’t send that to {agent}",
  "errors.command.invalid_params.body": "Please try sending it to {agent} again.",
  "errors.command.messageTooLong.title": "That message is too long for {agent}",
  "errors.command.messageTooLong.body": "Please shorten it, or send it in parts.",
  "errors.command.forbidden.title": "Mivo isn’t allowed to do that for {agent}",
  "errors.command.forbidden.body": "Mivo can only do this for chats it controls, including {agent}’s.",
  "errors.command.runtime_unreachable.title": "Mivo couldn’t reach its background service for {agent}",
  "errors.command.runtime_unreachable.body":
    "Please try again. If it keeps happening, restart Mivo so {agent} can continue.",
  "errors.command.unsent.title": "Your message hasn’t been sent yet",
  "errors.command.unsent.body": "Mivo’s background service was away for a moment. Try again to send it.",
  "errors.command.cwd_not_allowed.title": "Mivo can’t use that folder for {agent}",
  "errors.command.cwd_not_allowed.body":
    "Choose {folder} again using the folder picker before starting {agent}. Try again will not grant access.",
  "errors.command.cwd_not_allowed.thisFolder": "this folder",
  "errors.command.harness_not_found.title": "{agent}’s AI app isn’t set up",
  "errors.command.harness_not_found.body": "Check the AI apps page, then let {agent} try again.",
  "errors.command.harness_disabled.title": "{agent}’s AI app is turned off",
  "errors.command.harness_disabled.body": "Turn the AI app on under AI apps, then let {agent} try again.",
  "errors.command.session_limit_reached.title": "Too many chats are working at once",
  "errors.command.session_limit_reached.body": "{agent} can go on as soon as one of them has finished.",
  "errors.command.session_not_found.title": "Mivo can’t find this chat with {agent}",
  "errors.command.session_not_found.body":
    "It may have been removed. Please go back and open {agent}’s chat again.",
  "errors.command.invalid_state.title": "Mivo couldn’t complete that action.",
  "errors.command.invalid_state.body": "Report the problem so we can investigate.",
  "errors.command.permission_not_found.title": "That request for {agent} has already closed",
  "errors.command.permission_not_found.body": "Nothing more to approve. {agent} has moved on.",
  "errors.command.noAdapter.title": "{agent}’s AI app isn’t connected to Mivo",
  "errors.command.noAdapter.body": "Connect it on the AI apps page, then let {agent} try again.",
  "errors.command.harness_not_installed.title": "{agent}’s AI app isn’t installed",
  "errors.command.harness_not_installed.body": "Install it on the AI apps page, then let {agent} try again.",
  "errors.command.harness_error.title": "{agent}’s AI app ran into a problem",
  "errors.command.harness_error.body": "Please try letting {agent} continue again.",
  "errors.command.harness_error.start.title": "{agent}’s AI app couldn’t start",
  "errors.command.harness_error.start.body": "Please try again in a moment.",
  "errors.command.harness_error.start.managedMcpPolicy.body":
    "Your organization’s Claude settings block the tools Mivo needs, so Claude can’t start here. Ask your IT team to allow Mivo, or choose another AI app.",
  "errors.command.harness_error.start.codexSandboxPolicy.body":
    "Your organization’s Codex settings don’t allow the full access Mivo needs, so Codex can’t start here. Ask your IT team, or choose another AI app.",
  "errors.command.session_busy.title": "{agent} already has a full queue",
  "errors.command.session_busy.body":
    "{agent} reads waiting messages in order. Please wait before sending more.",
  "errors.command.internal_error.title": "Something went wrong while talking to {agent}",
  "errors.command.internal_error.body": "Try again. If it’s still happening, restart Mivo.",
  // Callers pass {code} with every refusal; people are not shown one.
  "errors.command.unknown.title":
    "{code, select, other {Mivo couldn’t do that for {agent}. Please try again.} hidden {{code}}}",
  "errors.command.unknown.body": "Please try again in a moment with {agent}.",
  "errors.command.harness_feature_unavailable.title": "This AI app needs an extra feature",
  "errors.command.harness_feature_unavailable.body": "Choose another AI app for browser or computer use.",
  "errors.command.runner_cwd_missing.body":
    "{folder} doesn’t exist on {computer}; choose another folder on that computer.",
  "errors.command.runner_cwd_not_allowed.body":
    "Mivo isn’t allowed to use {folder} on {computer}; choose another folder or allow access there.",
} as const;
