import type { Turn } from "../turn";

/** What a scripted app does where a line of the message asks for it. */
export interface Scene {
  /** How a person writes it. */
  readonly usage: string;
  readonly shows: string;
  readonly pattern: RegExp;
  play(turn: Turn, match: RegExpMatchArray): Promise<void>;
}
