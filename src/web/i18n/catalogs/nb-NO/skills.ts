import type { EN_SKILLS } from "../en/skills";
import type { Translation } from "../join";

export const NB_SKILLS: Translation<typeof EN_SKILLS> = {
  "skills.empty.title": "{agent} har ikke lært noen oppgaver ennå ✨",
  "skills.empty.body":
    "Fortell {agent} om noe du gjør ofte, som en ukesrapport, så lærer {agent} å gjøre det for deg.",
  "skills.teach.start": "Lær bort en oppgave",
  "skills.list.intro":
    "Spør {agent} med dine egne ord, så velger {agent} riktig oppgave. Eller kjør en oppgave herfra.",
  "skills.run.now": "Kjør {task} nå",
  "skills.run.threadTitle": "{task} · {date}",
  "skills.run.prompt": "{task}",
  "skills.run.chooseProject": "Hvilket prosjekt skal oppgaven kjøre i?",
  "skills.run.noProject": "Lag et prosjekt først: Oppgaver kjører i et prosjekt.",
  "skills.saved.line": "{agent} lagret en ny oppgave: {task}",
  "skills.saved.open": "Åpne",
  "skills.saved.remove": "Fjern",
  "skills.detail.remove": "Fjern",
  "skills.detail.metaEverywhere": "I alle prosjekter",
  "skills.detail.pause": "Pause",
  "skills.detail.resume": "Gjenoppta",
  "skills.detail.scheduleNote":
    "Hver gang oppgaven kjører, åpnes en ny samtale i {project}. Du finner resultatene i Trenger deg.",
  "skills.remove.title": "Fjerne {task}?",
  "skills.remove.body":
    "{agent} glemmer hvordan oppgaven gjøres her, og tidsplanen stopper. Du kan lære den bort igjen.",
  "skills.remove.confirm": "Fjern",
  "skills.runNow": "Kjør nå",
  "skills.schedule.paused": "På pause · {schedule}",
  "skills.schedule.add": "Legg til en tidsplan",
  "skills.schedule.pauseLabel": "Sett tidsplanen for {task} på pause",
  "skills.schedule.resumeLabel": "Gjenoppta tidsplanen for {task}",
  "skills.schedule.more": "Mer for tidsplanen til {task}",
  "skills.schedule.changeTime": "Endre tidspunkt",
  "skills.schedule.saveFailed": "Tidsplanen kunne ikke lagres. Prøv igjen.",
  "skills.schedule.saveFailedTitle": "Tidsplanen ble ikke lagret",
  "skills.schedule.noProject":
    "Ingen prosjekter ennå. Be {agent} i en personlig samtale om å planlegge denne oppgaven, for eksempel «kjør dette hver time».",
  "skills.schedule.nextToday": "Neste kjøring i dag kl. {time}",
  "skills.schedule.nextTomorrow": "Neste kjøring i morgen kl. {time}",
  "skills.schedule.nextLater": "Neste kjøring {day} kl. {time}",
  "skills.schedule.remove": "Fjern tidsplanen",
  "skills.schedule.inProject": "I {project}",
  "skills.schedule.personal": "Personlig · {folder}",
  "skills.schedule.folderMissing":
    "Mivo finner ikke mappen {folder}, så denne tidsplanen hoppes over til mappen er tilbake.",
  "skills.schedule.none": "Ikke planlagt",
  "skills.schedule.perProject":
    "Denne oppgaven har sin egen tidsplan i hvert prosjekt. Legg til en for et prosjekt her, eller be {agent} i en samtale i det prosjektet, som «gjør dette hver time».",
  "skills.schedule.runtimeDown":
    "Mivo får ikke kontakt med KI-appene dine akkurat nå, så denne tidsplanen kjører ikke før kontakten er tilbake.",
  "skills.schedule.engineBlocked": "Tidsplanen til {agent} kjører ikke før {engine} er klar: {reason}.",
  "skills.schedule.chooseFolder": "Velg denne mappen på nytt for å gjenoppta tidsplanen: {folder}.",
  "skills.duplicate.title": "Dette ser ut til å være samme oppgave: {first} og {second}.",
  "skills.duplicate.keep": "Behold {task}",
  "skills.duplicate.keepAllProjects": "Behold den for alle prosjekter",
  "skills.duplicate.keepProject": "Behold den for {project}",
  "skills.duplicate.keepBoth": "Behold begge",
  "skills.schedule.removeConfirm.title": "Fjerne tidsplanen for {task}?",
  "skills.schedule.removeConfirm.body":
    "Oppgaven slutter å kjøre av seg selv her. Du kan fortsatt kjøre den selv, eller legge til en tidsplan igjen.",
  "skills.draft.steps": "Trinn",
  "skills.runs.title": "Siste kjøringer",
  "skills.runs.running": "Kjører",
  "skills.runs.failed": "Mislyktes",
  "skills.runs.late": "Kjørte forsinket",
  "skills.runs.empty": "Ingen planlagte kjøringer ennå.",
  "skills.login.title": "Starte Mivo når du logger på datamaskinen?",
  "skills.login.body":
    "Planlagte oppgaver kjører bare mens Mivo er åpen på datamaskinen din. Hvis Mivo starter når du logger på datamaskinen, kjører de til rett tid. Du kan endre dette i Innstillinger.",
  "skills.login.remoteTitle": "Starte Mivo når du logger på {computer}?",
  "skills.login.remoteBody":
    "Planlagte oppgaver kjører bare mens Mivo er åpen på {computer}. Hvis Mivo starter når du logger på, kjører de til rett tid.",
  "skills.login.accept": "Start ved pålogging",
  "skills.login.decline": "Ikke nå",
  "skills.login.notOn": "Mivo starter ikke når du logger på datamaskinen",
  "skills.login.notOff": "Mivo starter fortsatt når du logger på datamaskinen",
  "skills.login.failed": "Mivo kunne ikke endre dette på datamaskinen din.",
};
