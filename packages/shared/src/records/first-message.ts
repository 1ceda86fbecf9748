/** A record has room for twice as much, whatever stands in it. */
const KEPT_LENGTH = 20_000;

/** What a chat's record keeps of the message with which the chat began. The session has all of it. */
export const keptFirstMessage = (text: string): string => text.slice(0, KEPT_LENGTH);
