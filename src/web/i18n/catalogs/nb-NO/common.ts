/*
 * Holds the Norwegian Bokmål wording for interface text shared across the app: button labels,
 * relative times, save errors and descriptions of the mascot pictures. The object is plain data
 * keyed by dotted message names, with no logic of its own. Both imports are type-only, so they
 * vanish when compiled and the English catalog is not loaded through this module.
 */
import type { EN_COMMON } from "../en/common";
import type { Translation } from "../join";

/**
 * The annotation ties this object to the English catalog's type, so keys are identifiers and only
 * the values are translated. `{time}` is the one placeholder here and must keep its exact name: a
 * time of 14.30 gives "i dag kl. 14.30". The time phrases start in lower case, unlike the labels,
 * so they can follow other text.
 */
export const NB_COMMON: Translation<typeof EN_COMMON> = {
  "common.approve": "Godkjenn",
  "common.deny": "Avslå",
  "common.productName": "Mivo",
  "common.close": "Lukk",
  "common.breadcrumb": "Brødsmulesti",
  "common.tryAgain": "Prøv igjen",
  "common.tooLong": "Teksten er for lang. Kort den ned.",
  "common.copyErrorDetails": "Kopier feildetaljer",
  "common.advanced": "Avansert",
  "common.signOut": "Logg ut",
  "common.askToChange": "Be om endring",
  "common.unarchive": "Gjenopprett",
  "common.dismiss": "Skjul",
  "common.chatFolder": "Samtalemappe",
  "common.save": "Lagre",
  "common.renameSaveFailed": "Mivo kunne ikke lagre endringen. Prøv igjen.",
  "common.time.justNow": "akkurat nå",
  "common.time.todayAt": "i dag kl. {time}",
  "common.time.yesterday": "i går",
  "common.mascot.waving": "Mivo, en enøyd rødgul og hvit katt, som vinker",
  "common.mascot.stretch": "Mivo, den enøyde katten, som strekker på seg, klar til å sette i gang",
  "common.mascot.connector": "Mivo, den enøyde katten, som kobler sammen to kabler",
  "common.mascot.sitting": "Mivo, den enøyde katten, som sitter",
  "common.mascot.folder": "Mivo, den enøyde katten, som bærer på en mappe",
  "common.mascot.sleeping": "Mivo, den enøyde katten, som sover",
  "common.mascot.trioTeam": "Mivo, den enøyde katten, og vennene hans Pimbo og Ondessa rundt en bærbar PC",
  "common.mascot.peeking": "Mivo, den enøyde katten, som titter over kanten",
  "common.mascot.pimboClipboard": "Pimbo, Mivos svart-hvite venn, som holder en avkrysset skriveplate",
  "common.mascot.waveBust": "Mivo, den enøyde rødgule og hvite katten, som vinker",
  "common.mascot.errorScreen":
    "Mivo, den enøyde katten, som står rådvill ved siden av en bærbar PC med sprukket skjerm",
  "common.mascot.offlinePlug": "Mivo, den enøyde katten, som holder en frakoblet kabel",
  "common.mascot.offlineTangle":
    "Mivo, den enøyde katten, som har viklet seg inn i en kabel og holder de løse endene",
  "common.notKept":
    "Mivo kan ikke lagre det du skrev akkurat nå, kanskje fordi disken er full. La Mivo være åpen til det går.",
};
