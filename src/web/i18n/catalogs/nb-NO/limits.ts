import type { EN_LIMITS } from "../en/limits";
import type { Translation } from "../join";

export const NB_LIMITS: Translation<typeof EN_LIMITS> = {
  "limits.changed": "Grensene er endret. {agent} følger de nye grensene fra neste melding.",
  "limits.blocked.unresolvedWriteDetail":
    "Mivo beskytter sine egne filer. Mivo kunne ikke avgjøre hvor kommandoen skriver.",
  "limits.blocked.protectLimitsDetail":
    "Mivo beskytter sine egne filer. Denne kommandoen ville endret filene som inneholder grensene dine.",
  "limits.blocked.protectHardLimitsDetail":
    "Mivo beskytter sine egne filer. Denne kommandoen ville endret en eldre kopi av filene som inneholder grensene dine.",
  "limits.blocked.mivoCheckDetail": "Mivos egen sjekk stoppet det før det kjørte.",
  "limits.mode.enforced": "Aldri tillatt. Mivo blokkerer det.",
  "limits.mode.askFirst": "Spør deg først. Mivo sjekker med deg før det skjer.",
  "limits.compile.loading": "Gjør grensene for denne samtalen klare…",
  "limits.compile.title": "Mivo kunne ikke gjøre grensene for denne samtalen klare",
  "limits.compile.body": "Prøv igjen for å klargjøre grensene til {agent}.",
  "limits.compile.composerWaiting": "Venter på at grensene for denne samtalen blir klare…",
  "limits.compile.composerFailed": "Prøv igjen for å gjøre grensene for denne samtalen klare",
};
