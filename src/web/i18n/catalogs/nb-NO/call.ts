import type { EN_CALL } from "../en/call";
import type { Translation } from "../join";

export const NB_CALL: Partial<Translation<typeof EN_CALL>> = {
  "call.failure.detail": "Utkastet ditt er uendret.",
  "call.setup.title": "Slå på samtaler?",
  "call.setup.both":
    "For å ringe {agent} trenger Mivo to engangsnedlastinger. Stemmen din forlater aldri denne datamaskinen.",
  "call.setup.one": "For å ringe {agent} trenger Mivo én nedlasting til.",
  "call.setup.voice": "Slik at {agent} kan svare høyt på {language}",
};
