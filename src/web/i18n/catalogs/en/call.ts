export const EN_CALL = {
  "call.failure.title": "The call didn’t work",
  "call.failure.detail": "Your draft is unchanged.",
  "call.failure.blocked": "Allow Mivo to use the microphone in your computer’s settings, then try again.",
  "call.setup.title": "Turn on calls?",
  "call.setup.both":
    "To call {agent}, Mivo needs two one-time downloads. Your voice never leaves this computer.",
  "call.setup.one": "To call {agent}, Mivo needs one more download.",
  "call.setup.dictation": "So {agent} can hear what you say",
  "call.setup.voice": "So {agent} can answer out loud in {language}",
  "call.setup.progressTitle": "Getting calls ready",
  "call.setup.hint": "You can close this. The downloads carry on, and Mivo tells you when calls are ready.",
  "call.setup.ready": "Calls are ready",
  "call.setup.failedTitle": "Calls aren’t ready yet",
  "call.setup.noSpace":
    "There isn’t enough free space on this computer. Calls need {size}. Free up some space, then try again.",
  "call.setup.phoneBoth":
    "To call {agent}, Mivo on your computer needs two one-time downloads. Keep Mivo open there until they finish.",
  "call.setup.phoneProgress": "Downloading on your computer",
  "call.setup.phoneOfflineTitle": "Calls need your computer",
} as const;
