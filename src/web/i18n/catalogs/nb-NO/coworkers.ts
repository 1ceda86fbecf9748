/*
 * Provides the Norwegian text for the list of teammates, its search, filters and columns, and the
 * form that creates a new one. Keys are shared with the English table through a type-only import,
 * while the values are message patterns. Placeholders such as {agent}, {name} and {time} are
 * filled in when a message is formatted, so their names must stay untranslated.
 */
import type { EN_COWORKERS } from "../en/coworkers";
import type { Translation } from "../join";

/**
 * The roster line with schedules holds two independent plurals: count 3 and scheduled 1 give "Kan
 * 3 oppgaver · 1 etter tidsplan". Both scheduled branches read the same because the Norwegian
 * phrase doesn't change with number, yet the other branch is required by the plural syntax. The
 * name pool is one string with names separated by a comma and a space, so a name can't itself
 * contain a comma. Its entries are Norwegian choices and need not match the English ones.
 */
export const NB_COWORKERS: Translation<typeof EN_COWORKERS> = {
  "coworkers.title": "Teamkolleger",
  "coworkers.body": "Teamkollegene husker det du har lært dem. Du kan ta dem med i alle prosjektene dine.",
  "coworkers.add": "Ny teamkollega",
  "coworkers.empty.title": "Ingen teamkolleger ennå 👋",
  "coworkers.empty.body":
    "Legg til din første teamkollega. Tenk på noe du gjerne vil ha hjelp med, som regnskapet eller innboksen.",
  "coworkers.roster.tasks": "{count, plural, one {Kan # oppgave} other {Kan # oppgaver}}",
  "coworkers.roster.tasksScheduled":
    "{count, plural, one {Kan # oppgave} other {Kan # oppgaver}} · {scheduled, plural, one {# etter tidsplan} other {# etter tidsplan}}",
  "coworkers.roster.search": "Søk blant teamkolleger",
  "coworkers.roster.showLabel": "Vis",
  "coworkers.roster.project": "Prosjekt",
  "coworkers.roster.allProjects": "Alle prosjekter",
  "coworkers.roster.notActive": "Ingen ennå",
  "coworkers.roster.oneHint":
    "Legg til en teamkollega når det er noe du gjerne vil ha hjelp med, som regnskapet eller innboksen.",
  "coworkers.roster.noMatches": "Fant ingen teamkolleger.",
  "coworkers.roster.moreActions": "Flere handlinger for {agent}",
  "coworkers.roster.show.everyone": "Alle",
  "coworkers.roster.show.working": "Jobber nå",
  "coworkers.roster.show.scheduled": "Med tidsplaner",
  "coworkers.roster.column.teammate": "Teamkollega",
  "coworkers.roster.column.projects": "Prosjekter",
  "coworkers.roster.column.status": "Status",
  "coworkers.roster.column.lastActive": "Siste aktivitet",
  "coworkers.roster.column.actions": "Handlinger",
  "coworkers.create.title": "Ny teamkollega",
  "coworkers.create.body":
    "Teamkollegaen din hjelper deg med filene og arbeidet ditt. Gi teamkollegaen et navn, start en samtale og be om en oppgave.",
  "coworkers.form.name": "Navn",
  "coworkers.form.pickAnotherName": "Velg et annet navn",
  "coworkers.form.nameRequired": "Skriv inn et navn.",
  "coworkers.form.nameTaken":
    "Du har allerede en teamkollega som heter {name}. Med et annet navn kan du skille dem fra hverandre.",
  "coworkers.form.startChat": "Start samtale",
  "coworkers.form.starting": "Starter samtalen…",
  "coworkers.form.stillStarting": "Starter fortsatt samtalen · {time}",
  "coworkers.form.namePool":
    "Selma, Victoria, Sunniva, Nora, Filip, Andreas, Erik, Joakim, Adrian, Henrik, Kristian, Herman, Emma, Jørgen, Helene, William, Madeleine, Natalie, Markus, Mina, Kaja, Sander, Maria, Frida, Hedda, Sindre, Fredrik, Even, Marte, Andrea",
  "coworkers.saveFailed.title": "Mivo kunne ikke lagre denne teamkollegaen",
  "coworkers.saveFailed.body": "Ingenting ble lagret. Prøv igjen.",
};
