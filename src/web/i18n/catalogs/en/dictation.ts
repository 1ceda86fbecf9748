/**
 * Carries the English text for dictation from the download offer through progress, failure and
 * readiness to recording, transcribing and removal. {size} and {done} must arrive already
 * formatted with their units, since the messages add none: "40 MB" and "100 MB" give "40 MB of 100
 * MB". The failure texts are not interchangeable, because the general one promises that the
 * downloaded part is kept, while the verification one says the download starts again. Recording
 * errors tell a blocked microphone, silence and failed transcription apart, as each asks for a
 * different next step. The draft hint quotes the Send label, so the two must change together.
 */
export const EN_DICTATION = {
  "dictation.download.title": "Turn on dictation?",
  "dictation.download.what": "Dictation turns your voice into text in the message box.",
  "dictation.download.cost":
    "It needs a one-time download of {size}, and after that it works without internet. Your voice never leaves this computer.",
  "dictation.download.confirm": "Download {size}",
  "dictation.download.verifying": "Checking the download…",
  "dictation.download.cancel": "Cancel download",
  "dictation.download.close": "Close",
  "dictation.download.progress.title": "Downloading dictation",
  "dictation.download.progress.line": "{done} of {size}",
  "dictation.download.progress.hint":
    "You can close this. The download carries on, and Mivo tells you when dictation is ready.",
  "dictation.download.failed.title": "Dictation wasn’t downloaded",
  "dictation.download.failed.body":
    "The download stopped. Check your internet connection, then try again. What’s already downloaded is kept.",
  "dictation.download.failed.space":
    "There isn’t enough free space on this computer. Dictation needs {size}. Free up some space, then try again.",
  "dictation.download.failed.verification":
    "Mivo couldn’t check the download, so it will start again. Try again.",
  "dictation.download.failed.storage":
    "Mivo couldn’t save the download on this computer. Close anything using it, then try again.",
  "dictation.download.ready.title": "Dictation is ready",
  "dictation.download.ready.detail": "Press the microphone in the message box to start.",
  "dictation.settings.row.title": "Dictation",
  "dictation.settings.row.none": "Speak instead of typing. Needs a one-time download of {size}.",
  "dictation.settings.row.progress": "Downloading… {done} of {size}",
  "dictation.settings.row.ready": "Ready · uses {size} on this computer",
  "dictation.settings.row.failed": "The download stopped. Try again to carry on.",
  "dictation.settings.row.download": "Download",
  "dictation.settings.row.remove": "Remove",
  "dictation.settings.remove.title": "Remove dictation?",
  "dictation.settings.remove.body":
    "This frees {size} on this computer. You can download it again whenever you like.",
  "dictation.settings.remove.error.title": "Mivo couldn’t remove dictation",
  "dictation.settings.remove.error.detail": "Close anything that is using it, then try again.",
  "dictation.mic.label": "Dictate a message",
  "dictation.mic.listening": "Listening…",
  "dictation.mic.listeningFooter": "Your voice stays on this computer.",
  "dictation.mic.meter": "Microphone activity",
  "dictation.mic.finish": "Finish dictating",
  "dictation.mic.cancel": "Cancel dictation",
  "dictation.mic.transcribing": "Writing it out…",
  // Send is chat.composer.send.
  "dictation.mic.draftHint": "Check the text, then press Send.",
  "dictation.mic.error.title": "Dictation didn’t work",
  "dictation.mic.error.detail": "Mivo couldn’t turn what you said into text. Your message is unchanged.",
  "dictation.mic.blocked.title": "Mivo can’t use your microphone",
  "dictation.mic.blocked.detail":
    "Allow Mivo to use the microphone in your computer’s settings, then try again.",
  "dictation.mic.silent.title": "Mivo didn’t hear anything",
  "dictation.mic.silent.detail": "Check that the right microphone is selected, then try again.",
} as const;
