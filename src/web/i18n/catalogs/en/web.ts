export const EN_WEB = {
  "web.sync.mayBeOutOfDate": "May be out of date",
  "web.sync.updating": "Updating…",
  "web.sync.lastUpdated": "Last updated {when}",
  "web.offline.title": "Mivo on your computer isn’t reachable",
  "web.offline.body":
    "Mivo in your browser works through Mivo on your computer, which isn’t connected right now. Check that the computer is on and online, that Mivo is open there and that it’s connected under Mivo in the browser in Settings. Then try again.",
  "web.offline.lastSeen": "Last seen {when}",
  "web.connect.title": "Connect Mivo on your computer",
  "web.connect.body":
    "Mivo in your browser works through Mivo on your computer, and no computer is connected to this account yet. Install Mivo on your computer, then select Enable web under Mivo in the browser in Settings and connect it with this account.",
  "web.connect.check": "Check again",
  "web.copy.title": "Mivo on your computer isn’t reachable",
  "web.copy.body": "Showing what you saw last.",
  "web.copy.placeholder": "Read-only while Mivo is unreachable",
  "web.copy.missing.title": "Chat unavailable",
  "web.copy.missing.body": "This chat isn’t available until Mivo on your computer is back.",
} as const;
