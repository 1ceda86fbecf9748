/**
 * Provides the English wording for the teammate list, its search and filters, and the form that
 * adds a teammate. Messages use ICU syntax, where # prints the number being pluralized: count 3
 * with scheduled 1 reads "Knows 3 tasks · 1 on a schedule". There is no =0 branch, so a count of 0
 * takes the other branch and reads "Knows 0 tasks". The name pool is one string that gets cut at
 * its commas, so a comma inside a name would split it in two. Because of as const, keys and texts
 * become readonly literal types, and renaming a key changes the type that typed lookups rely on.
 */
export const EN_COWORKERS = {
  "coworkers.title": "Teammates",
  "coworkers.body":
    "Each teammate remembers what you taught them. You can bring them into any of your projects.",
  "coworkers.add": "Add teammate",
  "coworkers.empty.title": "No teammates yet 👋",
  "coworkers.empty.body":
    "Let’s add your first teammate. Think of work you’d like help with, like bookkeeping or your inbox.",
  "coworkers.roster.tasks": "{count, plural, one {Knows # task} other {Knows # tasks}}",
  "coworkers.roster.tasksScheduled":
    "{count, plural, one {Knows # task} other {Knows # tasks}} · {scheduled, plural, one {# on a schedule} other {# on a schedule}}",
  "coworkers.roster.search": "Search teammates",
  "coworkers.roster.showLabel": "Show",
  "coworkers.roster.project": "Project",
  "coworkers.roster.allProjects": "All projects",
  "coworkers.roster.notActive": "Not yet",
  "coworkers.roster.oneHint": "Add a teammate for work you’d like help with, like bookkeeping or your inbox.",
  "coworkers.roster.noMatches": "No teammates match your search.",
  "coworkers.roster.moreActions": "More actions for {agent}",
  "coworkers.roster.show.everyone": "Everyone",
  "coworkers.roster.show.working": "Working now",
  "coworkers.roster.show.scheduled": "With schedules",
  "coworkers.roster.column.teammate": "Teammate",
  "coworkers.roster.column.projects": "Projects",
  "coworkers.roster.column.status": "Status",
  "coworkers.roster.column.lastActive": "Last active",
  "coworkers.roster.column.actions": "Actions",
  "coworkers.create.title": "Add a teammate",
  "coworkers.create.body":
    "Your teammate helps with your files and your work. Give them a name, then start a chat and ask for a task.",
  "coworkers.form.name": "Name",
  "coworkers.form.pickAnotherName": "Pick another name",
  "coworkers.form.nameRequired": "Enter a name.",
  "coworkers.form.nameTaken": "You already have a teammate called {name}. Another name tells them apart.",
  "coworkers.form.startChat": "Start chat",
  "coworkers.form.starting": "Starting the chat…",
  // {time} reads like 1:05.
  "coworkers.form.stillStarting": "Still starting the chat · {time}",
  // First names common in the language, cut at the commas.
  "coworkers.form.namePool":
    "Cassandra, Selmer, Myriam, Annie, Troy, Hanna, Johann, Karine, Dino, Melody, Brendon, Zelda, Carla, Lenny, Cleora, Rhiannon, Connie, Darin, Cedric, Sienna, Scotty, Dakota, Lura, Lori, Kiarra, Justice, Juston, Pattie, Lilla, Katelynn",
  "coworkers.saveFailed.title": "Mivo couldn’t save this teammate",
  "coworkers.saveFailed.body": "Nothing was stored. Please try again.",
} as const;
