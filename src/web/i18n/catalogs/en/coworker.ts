/**
 * Words the dialog for removing a teammate, plus a rename title, with {agent} filled in by the
 * caller; the body also needs {count}, where 0 gives "their trained tasks" and 3 gives "their 3
 * trained tasks and their schedules".
 */
export const EN_COWORKER = {
  "coworker.removeMivo.title": "Remove {agent} from Mivo?",
  "coworker.removeMivo.body":
    "This deletes {agent}, {count, plural, =0 {their trained tasks} one {their # trained task and its schedules} other {their # trained tasks and their schedules}}, and what they learned: their files in Mivo and their own teammate folder in each project. Their chats are archived, and stay in Activity. Nothing else in your project folders is touched.",
  "coworker.removeMivo.confirm": "Remove from Mivo",
  "coworker.rename.title": "Rename teammate",
} as const;
