/** Why Mivo stops a call where no limit of the person's does. The AI app reads it, and the chat has words of its own for each. */
export const STOP_REASONS = {
  ownFiles: "Never change the files that hold Mivo's limits",
  ownServers: "Never call an AI app's own server, which asks nobody",
  elsewhere:
    "This command belongs to a folder of its own. Start a chat in that folder to be asked about its commands.",
  unreadable: "Mivo could not read this chat's limits",
  unasked: "The session ended before this request was answered; ask again.",
  denied: "The user denied this request.",
} as const;
