/*
 * Supplies Norwegian labels for a support page that checks Mivo's services, with their states,
 * release channels and timings. Partial lets keys be absent without a type error, so a gap has to
 * be found by comparing with the English table.
 */
import type { EN_HEALTH } from "../en/health";
import type { Translation } from "../join";

/**
 * Units are part of the text, so callers pass bare numbers: ms 42 gives "42 ms", and minutes must
 * already be in minutes. {state} is inserted as it comes, without being translated by this
 * pattern.
 */
export const NB_HEALTH: Partial<Translation<typeof EN_HEALTH>> = {
  "health.title": "Tilstand",
  "health.body":
    "For Mivo-støtte. Alle problemrapporter inkluderer disse kontrollene når de er tilgjengelige.",
  "health.checkAgain": "Sjekk igjen",
  "health.checking": "Sjekker tilstanden…",
  "health.checkedAt": "Sjekket kl. {time}.",
  "health.failed": "Kunne ikke sjekke tilstanden. Sjekk igjen for å prøve på nytt.",
  "health.services": "Mivo-tjenester",
  "health.mivo": "Mivo",
  "health.runtime": "Runtime",
  "health.driver": "Driver for datamaskinbruk",
  "health.relay": "Relay",
  "health.browser": "Mivo i nettleseren",
  "health.latency": "{ms} ms",
  "health.uptime": "Daemon har kjørt i {minutes} min",
  "health.relayState": "Relay-tilstand: {state}",
  "health.signedIn": "Logget inn",
  "health.channel.stable": "Stabil",
  "health.channel.alpha": "Alfa",
  "health.channel.beta": "Beta",
  "health.state.healthy": "Fungerer",
  "health.state.unhealthy": "Har problemer",
  "health.state.unknown": "Ikke rapportert",
  "health.state.notReady": "Ikke klar",
  "health.state.unreachable": "Utilgjengelig",
  "health.state.loggedOut": "Logget ut",
};
