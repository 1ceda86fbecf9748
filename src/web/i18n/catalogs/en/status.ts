export const EN_STATUS = {
  "status.working": "Working",
  "status.needsYou": "Needs you",
  "status.done": "Done",
  "status.stopped": "Stopped",
  "status.paused": "Paused",
  "status.notResponding": "Not responding",
  "status.cancelled": "Cancelled",
  "status.lostContact": "Lost contact",
  "status.archived": "Archived",
  "status.queued": "Queued",
} as const;
