import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";

/** An event as the store keeps it. */
export interface EventRow {
  readonly seq: number;
  readonly at: number;
  readonly place?: number;
  readonly type: string;
  readonly payload_json: string;
}

/** Rows were written from events, so they are what the type says. */
export const readEvent = ({ payload_json, ...row }: EventRow): SessionEvent =>
  ({ ...row, payload: JSON.parse(payload_json) }) as SessionEvent;
