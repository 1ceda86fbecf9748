export const EN_BRAINSTORM = {
  "brainstorm.voice.turnOn": "Call {agent}",
  "brainstorm.voice.turnOnTooltip": "Talk instead of typing. {agent} keeps working and answers out loud.",
  "brainstorm.voice.turnOff": "End call",
  "brainstorm.voice.turnOffTooltip": "End call (Esc)",
  "brainstorm.voice.keyboard": "Type a message",
  "brainstorm.voice.keyboardTooltip": "Type or paste instead of talking",
  "brainstorm.voice.keyboardCloseTooltip": "Back to talking (Esc)",
  "brainstorm.voice.paused": "Listening paused",
  "brainstorm.voice.speaking": "{agent} is speaking…",
  "brainstorm.voice.playback": "{agent}’s voice",
} as const;
