/*
 * Gives the Norwegian titles, explanations and next steps for failures in AI apps, folders,
 * sign-in, the background service, attachments and conversations. Most failures pair a title with
 * a body, while some have just one of the two or add variants for a particular situation. The
 * English table fixes the keys through its type, and placeholders bring in the teammate, AI app,
 * folder or time when a message is shown. The bodies tell the user whether to retry, choose
 * something else or wait, so a changed sentence can change what the user does.
 */
import type { EN_ERRORS } from "../en/errors";
import type { Translation } from "../join";

/**
 * The unknown-error title selects on {code}: a value such as "x9" takes the other branch and shows
 * the general sentence without the code, and just the literal value "hidden" reaches the branch
 * that prints it. Queue titles use plurals, so count 1 gives "1 melding" and 4 gives "4
 * meldinger". Rate-limit texts split by time alone or date and time, one {engine} or several
 * {engines}, and start or continue; start versions omit the request to send a message. Key
 * segments mix snake_case and camelCase and must stay exactly as in English. The Claude Code
 * version is literal text, not a placeholder.
 */
export const NB_ERRORS: Translation<typeof EN_ERRORS> = {
  "errors.engine.rateLimited.quota.title": "Kvoten i {engine} er brukt opp",
  "errors.engine.rateLimited.quota.backOn": "Kvoten er tilbake {date} klokken {time}.",
  "errors.engine.rateLimited.quota.backAt": "Kvoten er tilbake klokken {time}.",
  "errors.engine.rateLimited.quota.alternatives": "Du kan bruke {engines} nå.",
  "errors.command.claude_update_required.title": "Claude Code må oppdateres",
  "errors.command.claude_update_required.body":
    "Denne samtalen trenger Claude Code 2.1.295 eller nyere for å bruke grensene for mappen.",
  "errors.command.attachmentStaging.body":
    "Mivo fikk ikke klargjort vedleggene. Meldingen din ble ikke sendt. Prøv igjen.",
  "errors.command.attachmentRunnerUpdate.body":
    "Oppdater Mivo på datamaskinen som kjører denne samtalen, for å sende denne filen.",
  "errors.command.attachmentOriginalFolder.body":
    "Velg den opprinnelige mappen for denne samtalen, og prøv å sende igjen.",
  "errors.command.attachmentCopyUnreadable.body":
    "Mivo kunne ikke lese sin kopi av denne filen. Meldingen din ble ikke sendt. Fjern filen og legg den ved på nytt.",
  "errors.command.attachmentDestinationUnwritable.body":
    "Mivo kunne ikke lage en kopi av et vedlegg, så meldingen din ble ikke sendt. Vedleggene dine ligger fortsatt i utkastet. Prøv igjen.",
  "errors.command.onboarding_required.title": "Fullfør oppsettet av Mivo-kontoen din",
  "errors.command.onboarding_required.body":
    "Fullfør oppsettet av Mivo-kontoen din først: Åpne Mivo-appen på datamaskinen, logg inn og prøv igjen.",
  "errors.command.auto_model_frontier.title": "Velg en modell for denne teamkollegaen",
  "errors.command.auto_model_frontier.body":
    "Mivo fant ikke en passende modell automatisk. KI-appens standardmodell er frontier, som Auto ikke bruker. Velg en modell på profilen til {agent}, og prøv igjen.",
  "errors.folder.title": "Mivo kunne ikke bruke mappen",
  "errors.folder.network":
    "Denne mappen ligger på en nettverksdisk. Mivo jobber bare med mapper på denne datamaskinen.",
  "errors.folder.unreadable":
    "Mivo kunne ikke lese denne mappen. Hvis du valgte en snarvei eller lenke, velger du heller mappen den peker til. Ellers velger du en annen mappe.",
  "errors.folder.notFolder": "Slipp en mappe her, ikke en fil.",
  "errors.folder.openFailed": "Mivo kunne ikke åpne denne mappen på datamaskinen din. Prøv igjen.",
  "errors.folder.moved": "Denne mappen er ikke der lenger. Den kan være flyttet, omdøpt eller slettet.",
  "errors.folder.refused": "Mivo åpner bare prosjektets egen mappe.",
  "errors.folder.failed": "Noe gikk galt da du skulle velge en mappe. Prøv igjen.",
  "errors.folder.forbidden":
    "Mivo på datamaskinen din kan ikke åpne denne mappen fra nettleseren. Velg en annen.",
  "errors.folder.missing": "Denne mappen finnes ikke lenger. Velg en annen.",
  "errors.folder.chooseAgain": "Velg mappe",
  "errors.signIn.failed": "Innloggingen ble ikke fullført. Prøv igjen.",
  "errors.signIn.emailRequired":
    "Sørg for at e-postadressen din er synlig og bekreftet hos tjenesten du logger inn med, og logg inn på nytt.",
  "errors.signIn.secureStorage":
    "Mivo trenger den sikre lagringen i systemet for å ta vare på innloggingen din. Slå den på og prøv igjen.",
  "errors.signIn.title": "Innloggingen ble ikke fullført",
  "errors.screen.title": "Mivo kunne ikke vise denne siden",
  "errors.appData.title": "Mivo kunne ikke åpne oppsettet ditt",
  "errors.appData.body":
    "Det lagrede oppsettet ditt er fortsatt ikke tilgjengelig. Prøv igjen, eller rapporter problemet, så kan vi hjelpe deg.",
  "errors.runtimeOutdated.title": "Oppdater Mivo",
  "errors.runtimeOutdated.body":
    "Delen av Mivo som kjører i bakgrunnen på denne datamaskinen, er eldre enn denne appen. Oppdater Mivo, og prøv igjen.",
  "errors.runtimeOutdated.update": "Oppdater Mivo",
  "errors.runtime.startFailed.title": "Mivo kunne ikke starte",
  "errors.runtime.startFailed.body":
    "Noe på denne datamaskinen hindret Mivo i å starte i bakgrunnen. Prøv igjen. Hvis det skjer flere ganger, starter du datamaskinen på nytt.",
  "errors.outOfResources.disk.title": "Datamaskinen din er tom for diskplass",
  "errors.outOfResources.disk.body": "Frigjør litt plass, og prøv igjen.",
  "errors.outOfResources.memory.title": "Datamaskinen din har lite ledig minne",
  "errors.outOfResources.memory.body": "Lukk noen apper, og prøv igjen.",
  "errors.engine.rateLimited.title": "Du har nådd grensen din i {engine} for nå",
  "errors.engine.rateLimited.body":
    "{engine}-abonnementet ditt tillater bare en viss bruk om gangen. {agent} kan fortsette når grensen nullstilles. Send da en melding.",
  "errors.engine.rateLimited.resetsAt": "Den nullstilles klokken {time}.",
  "errors.engine.rateLimited.resetsOn": "Den nullstilles {date} klokken {time}.",
  "errors.engine.rateLimited.start.body":
    "{engine}-abonnementet ditt tillater bare en viss bruk om gangen. {agent} kan starte når grensen nullstilles.",
  "errors.engine.rateLimited.several.title": "Du har nådd grensene dine i {engines} for nå",
  "errors.engine.rateLimited.several.body":
    "Hvert abonnement tillater bare en viss bruk om gangen. {agent} kan fortsette når en av grensene nullstilles. Send da en melding.",
  "errors.engine.rateLimited.several.resetsAt": "Den første grensen nullstilles klokken {time}.",
  "errors.engine.rateLimited.several.resetsOn": "Den første grensen nullstilles {date} klokken {time}.",
  "errors.engine.rateLimited.several.start.body":
    "Hvert abonnement tillater bare en viss bruk om gangen. {agent} kan starte når en av grensene nullstilles.",
  "errors.queueFull.title":
    "{agent} har {count, plural, one {# melding} other {# meldinger}} å komme gjennom",
  "errors.queueFull.body": "{agent} leser dem én om gangen, i rekkefølge. Vent litt før du sender flere.",
  "errors.session.stopped.title": "{agent} stoppet før arbeidet var ferdig.",
  "errors.session.stopped.body":
    "Ingenting er tapt: Alt frem til det siste steget er lagret. Send en melding, så fortsetter {agent}.",
  "errors.command.folderMissing.title": "Mivo finner ikke mappen til dette prosjektet",
  "errors.command.folderMissing.body":
    "Den kan være flyttet, slettet eller ha fått nytt navn. Velg hvor mappen er nå, og send meldingen på nytt. {agent} beholder historikken i denne samtalen.",
  "errors.command.folderMissing.webBody":
    "Den kan være flyttet, slettet eller ha fått nytt navn. Åpne Mivo på datamaskinen din for å velge hvor mappen er nå, og send meldingen på nytt.",
  "errors.command.invalid_params.title": "Mivo kunne ikke sende dette til {agent}",
  "errors.command.invalid_params.body": "Prøv å sende det til {agent} en gang til.",
  "errors.command.messageTooLong.title": "Meldingen er for lang for {agent}",
  "errors.command.messageTooLong.body": "Gjør den kortere, eller send den i deler.",
  "errors.command.forbidden.title": "Mivo har ikke lov til å gjøre dette for {agent}",
  "errors.command.forbidden.body":
    "Mivo kan bare gjøre dette i samtaler Mivo styrer, inkludert samtalen med {agent}.",
  "errors.command.runtime_unreachable.title": "Mivo fikk ikke kontakt med bakgrunnstjenesten for {agent}",
  "errors.command.runtime_unreachable.body":
    "Prøv igjen. Hvis det skjer flere ganger, starter du Mivo på nytt, så kan {agent} fortsette.",
  "errors.command.unsent.title": "Meldingen din er ikke sendt ennå",
  "errors.command.unsent.body":
    "Mivos bakgrunnstjeneste var borte et øyeblikk. Prøv igjen for å sende meldingen.",
  "errors.command.cwd_not_allowed.title": "Mivo kan ikke bruke den mappen for {agent}",
  "errors.command.cwd_not_allowed.body":
    "Velg {folder} på nytt i mappevelgeren før du starter {agent}. Prøv igjen gir ikke tilgang.",
  "errors.command.cwd_not_allowed.thisFolder": "denne mappen",
  "errors.command.harness_not_found.title": "KI-appen til {agent} er ikke satt opp",
  "errors.command.harness_not_found.body": "Sjekk siden KI-apper, og la {agent} prøve igjen.",
  "errors.command.harness_disabled.title": "KI-appen til {agent} er slått av",
  "errors.command.harness_disabled.body": "Slå den på under KI-apper, og la {agent} prøve igjen.",
  "errors.command.session_limit_reached.title": "For mange samtaler arbeider samtidig",
  "errors.command.session_limit_reached.body": "{agent} kan fortsette så snart en av dem er ferdig.",
  "errors.command.session_not_found.title": "Mivo finner ikke denne samtalen med {agent}",
  "errors.command.session_not_found.body":
    "Den kan ha blitt fjernet. Gå tilbake og åpne samtalen med {agent} på nytt.",
  "errors.command.invalid_state.title": "Mivo kunne ikke fullføre handlingen.",
  "errors.command.invalid_state.body": "Rapporter problemet, så kan vi undersøke det.",
  "errors.command.permission_not_found.title": "Forespørselen fra {agent} er allerede lukket",
  "errors.command.permission_not_found.body": "Det er ikke mer å godkjenne. {agent} har gått videre.",
  "errors.command.noAdapter.title": "KI-appen til {agent} er ikke koblet til Mivo",
  "errors.command.noAdapter.body": "Koble den til på siden KI-apper, og la {agent} prøve igjen.",
  "errors.command.harness_not_installed.title": "KI-appen til {agent} er ikke installert",
  "errors.command.harness_not_installed.body": "Installer den på siden KI-apper, og la {agent} prøve igjen.",
  "errors.command.harness_error.title": "KI-appen til {agent} fikk et problem",
  "errors.command.harness_error.body": "La {agent} prøve å fortsette en gang til.",
  "errors.command.harness_error.start.title": "KI-appen til {agent} kunne ikke starte",
  "errors.command.harness_error.start.body": "Prøv igjen om litt.",
  "errors.command.harness_error.start.managedMcpPolicy.body":
    "Organisasjonens Claude-innstillinger blokkerer verktøyene Mivo trenger, så Claude kan ikke starte her. Be IT-avdelingen om å tillate Mivo, eller velg en annen KI-app.",
  "errors.command.harness_error.start.codexSandboxPolicy.body":
    "Organisasjonens Codex-innstillinger tillater ikke den fulle tilgangen Mivo trenger, så Codex kan ikke starte her. Snakk med IT-avdelingen, eller velg en annen KI-app.",
  "errors.command.session_busy.title": "{agent} har allerede full kø",
  "errors.command.session_busy.body":
    "{agent} leser ventende meldinger i rekkefølge. Vent litt før du sender flere.",
  "errors.command.internal_error.title": "Noe gikk galt i kontakten med {agent}",
  "errors.command.internal_error.body": "Prøv igjen. Hvis det fortsatt skjer, starter du Mivo på nytt.",
  "errors.command.unknown.title":
    "{code, select, other {Mivo kunne ikke gjøre det for {agent}. Prøv igjen.} hidden {{code}}}",
  "errors.command.unknown.body": "Prøv igjen med {agent} om litt.",
  "errors.command.harness_feature_unavailable.title": "Denne KI-appen mangler en nødvendig funksjon",
  "errors.command.harness_feature_unavailable.body":
    "Velg en annen KI-app for nettleser- eller datamaskinbruk.",
  "errors.command.runner_cwd_missing.body":
    "Mappen {folder} finnes ikke på {computer}; velg en annen mappe på den datamaskinen.",
  "errors.command.runner_cwd_not_allowed.body":
    "Mivo har ikke lov til å bruke mappen {folder} på {computer}; velg en annen mappe eller gi tilgang der.",
};
