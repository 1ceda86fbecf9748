import type { EN_COMMON } from "../en/common";
import type { Translation } from "../join";

export const NB_COMMON: Partial<Translation<typeof EN_COMMON>> = {
  "common.approve": "Godkjenn",
  "common.deny": "Avslå",
  "common.productName": "Mivo",
  "common.tryAgain": "Prøv igjen",
  "common.signOut": "Logg ut",
  "common.askToChange": "Be om endring",
  "common.unarchive": "Gjenopprett",
  "common.renameSaveFailed": "Mivo kunne ikke lagre endringen. Prøv igjen.",
  "common.time.justNow": "akkurat nå",
  "common.time.todayAt": "i dag kl. {time}",
  "common.time.yesterday": "i går",
  "common.mascot.waving": "Mivo, en enøyd rødgul og hvit katt, som vinker",
  "common.mascot.sleeping": "Mivo, den enøyde katten, som sover",
  "common.mascot.trioTeam": "Mivo, den enøyde katten, og vennene hans Pimbo og Ondessa rundt en bærbar PC",
  "common.mascot.pimboClipboard": "Pimbo, Mivos svart-hvite venn, som holder en avkrysset skriveplate",
};
