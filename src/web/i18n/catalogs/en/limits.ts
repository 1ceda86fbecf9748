/**
 * Words the limits a person sets for teammates, and keeps apart how firmly each one holds. The
 * same two choices, enforced and askFirst, come in three groups: limits.mode promises that Mivo
 * itself blocks or asks, limits.proposed promises no check yet, and limits.inWords says the
 * teammate is merely told. Mixing the groups up would promise a block that doesn't happen: a
 * “never” limit Mivo can't check needs limits.inWords.enforced, not limits.mode.enforced. The two
 * fence texts differ by remedy: noFence asks for bubblewrap to be installed, while refusedFence is
 * for a system that stops it and has to allow user namespaces.
 */
export const EN_LIMITS = {
  "limits.changed": "Limits changed. {agent} follows the new limits from your next message.",
  "limits.blocked.unresolvedWriteDetail":
    "Mivo protects its own files. It couldn’t tell where the command writes.",
  "limits.blocked.protectLimitsDetail":
    "Mivo protects its own files. This command would change the files that hold your limits.",
  "limits.blocked.protectHardLimitsDetail":
    "Mivo protects its own files. This command would change an older copy of the files that hold your limits.",
  "limits.blocked.elsewhereDetail":
    "This command lies in a folder of its own. Start a chat there, and Mivo asks you about it first.",
  "limits.blocked.mivoCheckDetail": "Mivo’s own check stopped it before it ran.",
  "limits.mode.enforced": "Never allowed. Mivo blocks it.",
  "limits.mode.askFirst": "Asks you first. Mivo checks with you before it happens.",
  // While nobody has worked out whether Mivo can check it.
  "limits.proposed.enforced": "Never allowed.",
  "limits.proposed.askFirst": "Asks you first.",
  "limits.inWords.enforced": "Your teammates are told never to do this. Mivo can’t check it by itself.",
  "limits.inWords.askFirst": "Your teammates are told to ask you first. Mivo can’t check it by itself.",
  "limits.compile.loading": "Getting this chat’s limits ready…",
  "limits.compile.title": "Mivo couldn’t get this chat’s limits ready",
  "limits.compile.body": "Try again to prepare {agent}’s limits.",
  "limits.compile.composerWaiting": "Waiting for this chat’s limits to get ready…",
  "limits.compile.composerFailed": "Try again to get this chat’s limits ready",
  "limits.noFence":
    "Mivo can’t keep the programs that teammates start out of whole folders, so it asks you about them more often. To be asked less, install “bubblewrap” and start Mivo again.",
  "limits.refusedFence":
    "Mivo can’t keep the programs that teammates start out of whole folders, so it asks you about them more often. “bubblewrap” could do that, but this system stops it. To be asked less, have the system allow it “user namespaces” (on Ubuntu with the AppArmor profile “bwrap-userns-restrict”) and start Mivo again.",
  "limits.coworker.body":
    "Things {agent} may never do, or only after asking you. Mivo enforces what it can check; your teammate is told the rest.",
  "limits.coworker.emptyTitle": "No limits yet",
  "limits.coworker.emptyBody":
    "Say in your own words what {agent} may not do, such as “Ask me before you delete anything outside drafts”.",
  "limits.preparing": "Getting ready… Until then, work it may apply to waits.",
  "limits.preparingFailed":
    "Mivo couldn’t get this limit ready. Until it is, Mivo asks you whenever the limit may apply.",
  "limits.edit": "Edit limit",
  "limits.toAskFirst": "Ask me first",
  "limits.toEnforced": "Never allow",
} as const;
