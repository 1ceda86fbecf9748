/**
 * Words the screens that get AI apps ready, each for a different obstacle: missing when one must
 * be installed, unconnected when apps are there but Mivo lacks the small program to work with
 * them, and loggedOut when only the login is wanting. Showing the wrong one would send the person
 * to a step that doesn't help. The ** marks come in pairs, and a translation has to keep both, as
 * in **Always Allow**, around the button name the person will really see. Among the chooseEngines
 * states, unchecked alone takes {engine}, since it reports a failed check and not a known state.
 */
export const EN_SETUP = {
  "setup.checking.title": "Checking your AI apps…",
  "setup.starting.title": "Getting Mivo ready…",
  "setup.starting.body":
    "This takes a few seconds. Next, we’ll look for the AI apps you already use on this computer.",
  // What stands between ** is bold: names of buttons.
  "setup.starting.credentials": "If macOS asks, enter your Mac login password and choose **Always Allow**.",
  "setup.chooseEngines.titleTrial": "Choose the AI apps your teammates use",
  "setup.chooseEngines.bodyPro": "Pick as many as you like.",
  "setup.chooseEngines.footerTrial": "You can change this later in AI apps in Settings.",
  "setup.chooseEngines.use": "Use {engine}",
  "setup.chooseEngines.state.notInstalled": "Not installed",
  "setup.chooseEngines.state.unchecked": "Couldn’t check {engine}",
  "setup.chooseEngines.state.loggedOut": "Not logged in",
  "setup.chooseEngines.state.installing": "Installing…",
  "setup.chooseEngines.state.waitingForLogin": "Waiting for you to log in with your web browser…",
  "setup.missing.title": "Install an AI app to continue",
  "setup.missing.body":
    "Your teammates work through an AI app you already pay for. Pick one you have an account with, and Mivo installs it for you.",
  "setup.missing.footer": "Installing may open your web browser so you can log in.",
  "setup.unconnected.title": "Connect your AI apps",
  "setup.unconnected.body":
    "Your computer has AI apps. Mivo needs a small program to work with each of them, which it downloads once.",
  "setup.loggedOut.title": "Log in to your AI apps",
  "setup.loggedOut.body":
    "Your computer has AI apps, but you’re not logged in to them. Mivo can’t use them until you log in.",
  "setup.loggedOut.footer": "Logging in happens in your web browser.",
  "setup.credentialsDenied.title": "Allow access to your keychain",
  "setup.credentialsDenied.body":
    "Choose **Try again**. Enter your Mac login password, or your login keychain password if it’s different. Choose **Always Allow**.",
  "setup.reconnecting.title": "Reconnecting to Mivo’s background service…",
  "setup.reconnecting.body": "Mivo is trying again automatically. This may take a few seconds.",
  "setup.reconnecting.unsaved": "You have unsaved changes. Save or discard them, and Mivo reconnects.",
} as const;
