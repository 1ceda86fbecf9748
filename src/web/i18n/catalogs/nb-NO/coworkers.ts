import type { EN_COWORKERS } from "../en/coworkers";
import type { Translation } from "../join";

export const NB_COWORKERS: Partial<Translation<typeof EN_COWORKERS>> = {
  "coworkers.add": "Ny teamkollega",
  "coworkers.empty.title": "Ingen teamkolleger ennå 👋",
  "coworkers.roster.tasks": "{count, plural, one {Kan # oppgave} other {Kan # oppgaver}}",
  "coworkers.roster.tasksScheduled":
    "{count, plural, one {Kan # oppgave} other {Kan # oppgaver}} · {scheduled, plural, one {# etter tidsplan} other {# etter tidsplan}}",
  "coworkers.roster.show.scheduled": "Med tidsplaner",
  "coworkers.roster.column.status": "Status",
  "coworkers.create.body":
    "Teamkollegaen din hjelper deg med filene og arbeidet ditt. Gi teamkollegaen et navn, start en samtale og be om en oppgave.",
  "coworkers.form.stillStarting": "Starter fortsatt samtalen · {time}",
  "coworkers.form.namePool":
    "Selma, Victoria, Sunniva, Nora, Filip, Andreas, Erik, Joakim, Adrian, Henrik, Kristian, Herman, Emma, Jørgen, Helene, William, Madeleine, Natalie, Markus, Mina, Kaja, Sander, Maria, Frida, Hedda, Sindre, Fredrik, Even, Marte, Andrea",
};
