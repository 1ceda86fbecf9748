import type { EN_ERRORS } from "../en/errors";
import type { Translation } from "../join";

export const NB_ERRORS: Partial<Translation<typeof EN_ERRORS>> = {
  "errors.engine.rateLimited.quota.title": "Kvoten i {engine} er brukt opp",
  "errors.engine.rateLimited.quota.backOn": "Kvoten er tilbake {date} klokken {time}.",
  "errors.engine.rateLimited.quota.alternatives": "Du kan bruke {engines} nå.",
  "errors.command.claude_update_required.body":
    "Denne samtalen trenger Claude Code 2.1.295 eller nyere for å bruke grensene for mappen.",
  "errors.command.attachmentRunnerUpdate.body":
    "Oppdater Mivo på datamaskinen som kjører denne chatten, for å sende denne filen.",
  "errors.command.onboarding_required.title": "Fullfør oppsettet av Mivo-kontoen din",
  "errors.command.auto_model_frontier.body":
    "Mivo fant ikke en passende modell automatisk. KI-appens standardmodell er frontier, som Auto ikke bruker. Velg en modell på profilen til {agent}, og prøv igjen.",
  "errors.runtimeOutdated.body":
    "Delen av Mivo som kjører i bakgrunnen på denne datamaskinen, er eldre enn denne appen. Oppdater Mivo, og prøv igjen.",
  "errors.outOfResources.disk.title": "Datamaskinen din er tom for diskplass",
  "errors.outOfResources.memory.title": "Datamaskinen din har lite ledig minne",
  "errors.engine.rateLimited.body":
    "{engine}-abonnementet ditt tillater bare en viss bruk om gangen. {agent} kan fortsette når grensen nullstilles. Send da en melding.",
  "errors.engine.rateLimited.resetsAt": "Den nullstilles klokken {time}.",
  "errors.engine.rateLimited.resetsOn": "Den nullstilles {date} klokken {time}.",
  "errors.engine.rateLimited.several.title": "Du har nådd grensene dine i {engines} for nå",
  "errors.queueFull.title":
    "{agent} har {count, plural, one {# melding} other {# meldinger}} å komme gjennom",
  "errors.command.forbidden.body":
    "Mivo kan bare gjøre dette i samtaler Mivo styrer, inkludert samtalen med {agent}.",
  "errors.command.runtime_unreachable.title": "Mivo fikk ikke kontakt med bakgrunnstjenesten for {agent}",
  "errors.command.cwd_not_allowed.body":
    "Velg {folder} på nytt i mappevelgeren før du starter {agent}. Prøv igjen gir ikke tilgang.",
  "errors.command.cwd_not_allowed.thisFolder": "denne mappen",
  "errors.command.harness_not_found.title": "KI-appen til {agent} er ikke satt opp",
  "errors.command.harness_not_installed.body": "Installer den på siden KI-apper, og la {agent} prøve igjen.",
  "errors.command.harness_error.start.managedMcpPolicy.body":
    "Organisasjonens Claude-innstillinger blokkerer verktøyene Mivo trenger, så Claude kan ikke starte her. Be IT-avdelingen om å tillate Mivo, eller velg en annen KI-app.",
  "errors.command.session_busy.title": "{agent} har allerede full kø",
  "errors.command.unknown.title":
    "{code, select, other {Mivo kunne ikke gjøre det for {agent}. Prøv igjen.} hidden {{code}}}",
  "errors.command.runner_cwd_missing.body":
    "Mappen {folder} finnes ikke på {computer}; velg en annen mappe på den datamaskinen.",
};
