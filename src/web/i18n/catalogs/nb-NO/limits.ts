/*
 * Provides the Norwegian wording for limits on what teammates may do: stating them, preparing them
 * for a conversation and explaining why a command was blocked. The texts separate limits that Mivo
 * itself checks from those that teammates are merely told about. That distinction must survive any
 * rewording, since it tells the user how far a limit can be relied on.
 */
import type { EN_LIMITS } from "../en/limits";
import type { Translation } from "../join";

/**
 * Three groups share the endings enforced and askFirst but promise different things: mode says
 * Mivo blocks or asks, proposed states just the rule, and inWords admits that Mivo can't check it.
 * The two fence messages also need different remedies: noFence tells the user to install
 * bubblewrap, while refusedFence says the system is stopping it and must grant user namespaces.
 * The package, feature and AppArmor profile names in guillemets are literal terms to look up or
 * type, so they stay untranslated.
 */
export const NB_LIMITS: Translation<typeof EN_LIMITS> = {
  "limits.changed": "Grensene er endret. {agent} følger de nye grensene fra neste melding.",
  "limits.blocked.unresolvedWriteDetail":
    "Mivo beskytter sine egne filer. Mivo kunne ikke avgjøre hvor kommandoen skriver.",
  "limits.blocked.protectLimitsDetail":
    "Mivo beskytter sine egne filer. Denne kommandoen ville endret filene som inneholder grensene dine.",
  "limits.blocked.protectHardLimitsDetail":
    "Mivo beskytter sine egne filer. Denne kommandoen ville endret en eldre kopi av filene som inneholder grensene dine.",
  "limits.blocked.elsewhereDetail":
    "Denne kommandoen ligger i en egen mappe. Start en samtale der, så spør Mivo deg om den først.",
  "limits.blocked.mivoCheckDetail": "Mivos egen sjekk stoppet det før det kjørte.",
  "limits.mode.enforced": "Aldri tillatt. Mivo blokkerer det.",
  "limits.mode.askFirst": "Spør deg først. Mivo sjekker med deg før det skjer.",
  "limits.proposed.enforced": "Aldri tillatt.",
  "limits.proposed.askFirst": "Spør deg først.",
  "limits.inWords.enforced":
    "Teamkollegene dine får beskjed om aldri å gjøre dette. Mivo kan ikke kontrollere det selv.",
  "limits.inWords.askFirst":
    "Teamkollegene dine får beskjed om å spørre deg først. Mivo kan ikke kontrollere det selv.",
  "limits.compile.loading": "Gjør grensene for denne samtalen klare…",
  "limits.compile.title": "Mivo kunne ikke gjøre grensene for denne samtalen klare",
  "limits.compile.body": "Prøv igjen for å klargjøre grensene til {agent}.",
  "limits.compile.composerWaiting": "Venter på at grensene for denne samtalen blir klare…",
  "limits.compile.composerFailed": "Prøv igjen for å gjøre grensene for denne samtalen klare",
  "limits.noFence":
    "Mivo kan ikke holde hele mapper unna programmene som teamkollegene starter på denne datamaskinen, så du blir spurt om flere av dem. Installer «bubblewrap» og start Mivo på nytt for å bli spurt sjeldnere.",
  "limits.refusedFence":
    "Mivo kan ikke holde hele mapper unna programmene som teamkollegene starter på denne datamaskinen, så du blir spurt om flere av dem. «bubblewrap» kunne gjort det, men systemet stopper det. La systemet gi det «user namespaces» (på Ubuntu med AppArmor-profilen «bwrap-userns-restrict») og start Mivo på nytt for å bli spurt sjeldnere.",
  "limits.coworker.body":
    "Det {agent} aldri får gjøre, eller bare får gjøre etter å ha spurt deg. Mivo håndhever det den kan kontrollere. Resten får teamkollegaen beskjed om.",
  "limits.coworker.emptyTitle": "Ingen grenser ennå",
  "limits.coworker.emptyBody":
    "Si med egne ord hva {agent} ikke får gjøre, for eksempel «Spør meg før du sletter noe annet enn utkast».",
  "limits.preparing": "Gjøres klar… Arbeid som grensen kan gjelde, venter.",
  "limits.preparingFailed":
    "Mivo kunne ikke gjøre denne grensen klar. Inntil den er klar, spør Mivo deg når den kan gjelde.",
  "limits.edit": "Rediger grense",
  "limits.toAskFirst": "Spør meg først",
  "limits.toEnforced": "Tillat aldri",
};
