/*
 * Carries the Bokmål text for working inside a project: limits, archiving and removal, stored
 * secrets, the thread list, memory notes, and the lead and teammates. Several messages build their
 * grammar from a count, so whole phrases, and not only nouns, sit inside the plural branches.
 * Everything else is fixed text with named slots.
 */
import type { EN_PROJECT } from "../en/project";
import type { Translation } from "../join";

/**
 * In remove.body there is no space between {project} and the plural block, because each branch
 * brings its own leading space or comma. A count of 0 matches =0 and gives " og tidsplanene", 1
 * gives ", den 1 samtalen og tidsplanene", and 5 gives ", de 5 samtalene og tidsplanene". Adding a
 * space outside the block would put a gap before the comma. An exact match such as =0 wins over a
 * category, so teammates.threads says "Ingen tråder her ennå" for 0 instead of "0 tråder her". The
 * rule in secrets.nameInvalid allows API_KEY2 but not 2API_KEY.
 */
export const NB_PROJECT: Partial<Translation<typeof EN_PROJECT>> = {
  "project.limits.fromCoworker": "Fra {agent} · {when}",
  "project.limits.addedByYou": "Lagt til av deg · {when}",
  "project.limits.removeTitle": "Fjerne denne grensen?",
  "project.archive.title": "Arkivere {project}?",
  "project.remove.title": "Fjerne {project} fra Mivo?",
  "project.remove.body":
    "Mivo glemmer {project}{count, plural, =0 { og tidsplanene} one {, den # samtalen og tidsplanene} other {, de # samtalene og tidsplanene}}. Mappen {folder} og alle filene i den blir værende på disken.",
  "project.reuse.title":
    "{count, plural, one {Dette prosjektet har allerede en teamkollega} other {Dette prosjektet har allerede teamkolleger}}",
  "project.reuse.accept": "{count, plural, one {Ta den med} other {Ta dem med}}",
  "project.secrets.intro":
    "Lagre API-nøkler og passord for innlogging i dette prosjektet. Mivo skriver inn de lagrede passordene for teammedlemmene dine.",
  "project.secrets.add": "Legg til en hemmelighet",
  "project.secrets.saved": "Lagret · teamkollegene får den som {name}",
  "project.secrets.replace": "Erstatt verdien…",
  "project.secrets.copyStep": "Kopier nøkkelen",
  "project.secrets.name": "Gi den et navn",
  "project.secrets.nameInvalid":
    "Bruk bokstaver, tall og understrek, og start med en bokstav eller understrek. Navn Mivo bruker selv, som MIVO_LOG, kan ikke brukes.",
  "project.secrets.paste": "Lim inn og lagre",
  "project.secrets.pasteBody":
    "Mivo tar den rett fra utklippstavlen til nøkkelringen. Den vises aldri på skjermen.",
  "project.secrets.apiKey": "API-nøkkel eller token",
  "project.secrets.password": "Passord for innlogging",
  "project.secrets.passwordRemoveBody": "Vil du fjerne {name} fra dette prosjektet?",
  "project.channel.newThread": "Ny tråd",
  "project.channel.all": "Alle tråder",
  "project.channel.unread": "Uleste",
  "project.channel.needsYou": "Trenger deg",
  "project.channel.archived": "Arkiverte",
  "project.channel.filterOption": "{filter} ({count, plural, other {#}})",
  "project.channel.participants": "Ledet av {lead}. Deltakere: {names}",
  "project.memory.topic": "Emne: {topic}",
  "project.memory.newTopic": "Nytt emne…",
  "project.memory.topicName": "Navn på emnet",
  "project.memory.general": "Generelt",
  "project.memory.add": "Legg til notat",
  "project.memory.accept": "Legg til i minnet",
  "project.memory.removeTitle": "Vil du fjerne dette notatet?",
  "project.memory.removeBody": "Teamkollegaene dine husker det ikke lenger i dette prosjektet.",
  "project.lead.promoted": "{lead} er nå prosjektleder.",
  "project.teammates.threads":
    "{count, plural, =0 {Ingen tråder her ennå} one {# tråd her} other {# tråder her}}",
  "project.teammates.makeLead": "Gjør til leder",
  "project.overview.threadCount": "{count, plural, =1 {1 tråd} other {# tråder}}",
  "project.overview.column.status": "Status",
};
