import type { RecordOwner } from "../../records/owner-scope";
import type { SessionState } from "../protocol/enums";
import type { ClientSide } from "./history-provenance";

/** What the shared code that calls the Runtime asks of the half it runs in. */
interface RuntimePort extends Pick<ClientSide, "locale" | "viewsAvailable" | "isCurrentAppApi"> {
  /** Whether the page shows its saved copy of the records, with no live Runtime behind it. */
  isReadOnly(): boolean;
  /** What is known of the session's state; null where nothing is. */
  sessionState(sessionId: string): SessionState | null;
  /** Whether the Runtime runs on this computer; undefined where there is no bridge to say so. */
  isLocalHost(): boolean | undefined;
  /** The signed-in account. */
  account(): RecordOwner | null;
  /** The settings record that is loaded. */
  settings(): unknown;
}

const WITHOUT_PAGE: RuntimePort = {
  locale: () => null,
  viewsAvailable: () => false,
  isCurrentAppApi: () => false,
  isReadOnly: () => false,
  sessionState: () => null,
  isLocalHost: () => undefined,
  account: () => null,
  settings: () => null,
};

let port = WITHOUT_PAGE;

/** Called once when a half starts. What it leaves out is answered as for a program without a page. */
export function installRuntimePort(half: Partial<RuntimePort>): void {
  port = { ...WITHOUT_PAGE, ...half };
}

export const runtimePort = (): RuntimePort => port;
