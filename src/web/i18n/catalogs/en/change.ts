export const EN_CHANGE = {
  "change.useEngine": "Use {engine}",
  "change.task": "Task: {task}",
  "change.context": "From {chat}",
  "change.blocked": "Blocked: {action}",
  "change.composer": "Tell {agent} what to change…",
  "change.save": "Save change",
  "change.keep": "Keep as it is",
  "change.saved": "Limits saved.",
  "change.back": "Back to the chat",
  "change.limit": "Limit: {limit}",
  "change.removed": "Removed",
  "change.added": "Added",
  "change.changed": "Changed",
  "change.originalMissing": "Original limit unavailable",
  // {limit} is the old wording, or limits.mode.* when only its kind changed.
  "change.previous": "Previously: {limit}",
  "change.outdated":
    "One of these limits is another one by now, so this can’t be saved. Ask for the change once more.",
  "change.failed.records": "Mivo could not save the limits.",
  "change.failed.compile": "Mivo could not prepare the limit rules.",
  "change.failed.policies": "Mivo could not update the rules for open chats.",
  "change.failed.context": "Mivo could not update the chat’s limit instructions.",
  "change.failed.confirmation": "Mivo could not save the confirmation.",
  // {failure} is the sentence of the step that failed, one of the five above.
  "change.failed.restored": "{failure} Your previous limits were restored. Try again.",
  "change.failed.restore": "{failure} Some changes could not be undone. Try again to finish saving.",
} as const;
