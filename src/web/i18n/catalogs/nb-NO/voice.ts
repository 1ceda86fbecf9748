import type { EN_VOICE } from "../en/voice";
import type { Translation } from "../join";

export const NB_VOICE: Partial<Translation<typeof EN_VOICE>> = {
  "voice.phone.ended.title": "Samtalen ble avsluttet etter 60 minutter",
  "voice.phone.ended.detail": "Ring på nytt for å snakke videre.",
  "voice.phone.unavailable.busy": "Talefunksjonen er opptatt, så prøv igjen om noen minutter.",
  "voice.title": "Stemme",
  "voice.description": "Hør svarene fra lagkameraten din under samtaler.",
  "voice.picker.en": "Engelsk stemme",
  "voice.picker.nb": "Stemme på norsk bokmål",
  "voice.preview.play": "Spill av smakebit",
  "voice.speed.title": "Talehastighet",
  "voice.speed.normal": "Normal",
  "voice.action.download": "Last ned",
  "voice.action.cancel": "Avbryt nedlastingen",
  "voice.action.remove": "Fjern",
  "voice.download.first": "Slå på tale?",
  "voice.download.confirm": "Last ned {size}",
  "voice.progress.title": "Laster ned stemmefiler",
  "voice.chat.download": "Last ned stemmen for {language} for å høre svar på {language}.",
};
