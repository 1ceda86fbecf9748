import type { EN_SKILLS } from "../en/skills";
import type { Translation } from "../join";

export const NB_SKILLS: Partial<Translation<typeof EN_SKILLS>> = {
  "skills.empty.title": "{agent} har ikke lært noen oppgaver ennå ✨",
  "skills.empty.body":
    "Fortell {agent} om noe du gjør ofte, som en ukesrapport, så lærer {agent} å gjøre det for deg.",
  "skills.teach.start": "Lær bort en oppgave",
  "skills.run.threadTitle": "{task} · {date}",
  "skills.run.prompt": "{task}",
  "skills.saved.line": "{agent} lagret en ny oppgave: {task}",
  "skills.detail.metaEverywhere": "I alle prosjekter",
  "skills.detail.pause": "Pause",
  "skills.schedule.paused": "På pause · {schedule}",
  "skills.schedule.add": "Legg til en plan",
  "skills.schedule.pauseLabel": "Sett planen for {task} på pause",
  "skills.schedule.more": "Mer for planen til {task}",
  "skills.schedule.noProject":
    "Ingen prosjekter ennå. Be {agent} i en personlig samtale om å planlegge denne oppgaven, for eksempel «kjør dette hver time».",
  "skills.schedule.nextToday": "Neste kjøring i dag kl. {time}",
  "skills.schedule.nextTomorrow": "Neste kjøring i morgen kl. {time}",
  "skills.schedule.nextLater": "Neste kjøring {day} kl. {time}",
  "skills.schedule.remove": "Fjern planen",
  "skills.schedule.personal": "Personlig · {folder}",
  "skills.schedule.none": "Ikke planlagt",
  "skills.schedule.perProject":
    "Denne oppgaven har sin egen plan i hvert prosjekt. Legg til en for et prosjekt her, eller be {agent} i en samtale i det prosjektet, som «gjør dette hver time».",
  "skills.schedule.engineBlocked": "Planen til {agent} kjører ikke før {engine} er klar: {reason}.",
  "skills.runs.title": "Siste kjøringer",
  "skills.runs.failed": "Mislyktes",
  "skills.runs.late": "Kjørte forsinket",
  "skills.login.title": "Starte Mivo når du logger inn?",
  "skills.login.remoteTitle": "Starte Mivo når du logger på {computer}?",
  "skills.login.accept": "Start ved innlogging",
};
