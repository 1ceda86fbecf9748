/*
 * Keeps in memory which coworker and project a session belongs to, from when it is remembered
 * until the app's data is reset.
 */
import { onAppDataReset } from "../stores/lifecycle";

// Whose a session is before its chat has a record.

export interface SessionOwner {
  readonly coworkerId: string;
  readonly projectId: string | null;
}

const owners = new Map<string, SessionOwner>();
onAppDataReset(() => owners.clear());

export function rememberSessionOwner(sessionId: string, coworkerId: string, projectId: string | null): void {
  owners.set(sessionId, { coworkerId, projectId });
}

export const sessionOwner = (sessionId: string): SessionOwner | undefined => owners.get(sessionId);
