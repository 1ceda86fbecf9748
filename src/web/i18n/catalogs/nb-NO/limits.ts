import type { EN_LIMITS } from "../en/limits";
import type { Translation } from "../join";

export const NB_LIMITS: Partial<Translation<typeof EN_LIMITS>> = {
  "limits.changed": "Grensene er endret. {agent} følger de nye grensene fra neste melding.",
  "limits.blocked.unresolvedWriteDetail":
    "Mivo beskytter sine egne filer. Mivo kunne ikke avgjøre hvor kommandoen skriver.",
  "limits.blocked.mivoCheckDetail": "Mivos egen sjekk stoppet det før det kjørte.",
  "limits.mode.enforced": "Aldri tillatt. Mivo blokkerer det.",
  "limits.mode.askFirst": "Spør deg først. Mivo sjekker med deg før det skjer.",
  "limits.compile.loading": "Gjør grensene for denne samtalen klare…",
};
