import type { EN_CALL } from "../en/call";
import type { Translation } from "../join";

export const NB_CALL: Translation<typeof EN_CALL> = {
  "call.failure.title": "Anropet mislyktes",
  "call.failure.detail": "Utkastet ditt er uendret.",
  "call.failure.blocked": "Gi Mivo tilgang til mikrofonen i innstillingene på datamaskinen, og prøv igjen.",
  "call.setup.title": "Slå på anrop?",
  "call.setup.both":
    "For å ringe {agent} trenger Mivo to engangsnedlastinger. Stemmen din forlater aldri denne datamaskinen.",
  "call.setup.one": "For å ringe {agent} trenger Mivo én nedlasting til.",
  "call.setup.dictation": "Slik at {agent} kan høre hva du sier",
  "call.setup.voice": "Slik at {agent} kan svare høyt på {language}",
  "call.setup.progressTitle": "Gjør klart til å ringe",
  "call.setup.hint":
    "Du kan lukke dette vinduet. Nedlastingene fortsetter, og Mivo sier fra når du kan ringe.",
  "call.setup.ready": "Nå kan du ringe",
  "call.setup.failedTitle": "Du kan ikke ringe ennå",
  "call.setup.noSpace":
    "Det er ikke nok ledig plass på denne datamaskinen. For å ringe trengs {size}. Frigjør litt plass, og prøv igjen.",
  "call.setup.phoneBoth":
    "For å ringe {agent} trenger Mivo på datamaskinen din to engangsnedlastinger. La Mivo være åpen der til de er ferdige.",
  "call.setup.phoneProgress": "Laster ned på datamaskinen din",
  "call.setup.phoneOfflineTitle": "Du trenger datamaskinen din for å ringe",
};
