// Coworkers ask Mivo for some things through shared state: they write a request under one key of their session and
// read the answer to it under another. Pages put these keys into instructions, the Runtime answers them.

export type CoworkerRequestKind = "schedule" | "user-task" | "memory-suggestion";

export const requestKey = (kind: CoworkerRequestKind, sessionId: string): string =>
  `mivo/${kind}-request/${sessionId}`;
export const resultKey = (kind: CoworkerRequestKind, sessionId: string): string =>
  `mivo/${kind}-result/${sessionId}`;

/** Stands for the session in instructions that are written before there is one. */
export const OWN_SESSION = "<your Runtime session id>";
