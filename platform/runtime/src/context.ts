import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { FenceLack } from "@mivo/shared/runtime/protocol/harness";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { Database } from "better-sqlite3";
import type { Choices } from "./account/choices";
import type { MachinePolicy } from "./account/machine-policy";
import type { Ownership } from "./account/ownership";
import type { AiAccounts } from "./ai-accounts/ai-accounts";
import type { Membership } from "./ai-accounts/membership";
import type { Attachments } from "./attachments/attachments";
import type { ComputerUse } from "./computer-use/computer-use";
import type { Connectors } from "./connectors/connectors";
import type { Continuations } from "./continuation/continuations";
import type { DesktopServices } from "./daemon/desktop-services";
import type { WorkFolders } from "./folders/work-folders";
import type { Harnesses } from "./harness/harnesses";
import type { Learning } from "./learning/learning";
import type { BindingLimits } from "./limits/binding-limits";
import type { Marketplace } from "./marketplace/marketplace";
import type { Proposals } from "./proposals/proposals";
import type { Records } from "./records/records";
import type { Log } from "./runtime/log";
import type { Schedules } from "./schedules/schedules";
import type { ChatSearch } from "./search/chat-search";
import type { ProjectSecrets } from "./secrets/project-secrets";
import type { Sessions } from "./sessions/sessions";
import type { LimitResumes } from "./usage-limits/limit-resumes";

/** What every part of the daemon can ask for; made once, when the daemon starts. */
export interface RuntimeContext {
  /** The Runtime folder: the store, the log and the file that names the running daemon. */
  readonly directory: string;
  readonly database: Database;
  readonly records: Records;
  readonly ownership: Ownership;
  readonly choices: Choices;
  readonly workFolders: WorkFolders;
  readonly machinePolicy: MachinePolicy;
  readonly projectSecrets: ProjectSecrets;
  readonly connectors: Connectors;
  readonly computerUse: ComputerUse;
  readonly marketplace: Marketplace;
  readonly attachments: Attachments;
  readonly sessions: Sessions;
  readonly continuations: Continuations;
  readonly proposals: Proposals;
  readonly schedules: Schedules;
  readonly learning: Learning;
  readonly limitResumes: LimitResumes;
  readonly chatSearch: ChatSearch;
  readonly limits: BindingLimits;
  readonly harnesses: Harnesses;
  readonly membership: Membership;
  readonly aiAccounts: AiAccounts;
  readonly notices: Notices;
  readonly desktop: DesktopServices;
  /** Which of the application's behaviours this Runtime offers; `list_harnesses` tells it. */
  readonly appApi: number;
  /** When a message goes to its AI app again that had no sign-in for a moment. */
  readonly signInRetryMs: number;
  /** Where the coworker of a session reaches its tools (MCP over HTTP), and the bearer token that names it there. */
  coworkerEndpoint(session: string): {
    readonly url: string;
    readonly token: string;
    /** Where it reaches the tools of the screen, with the same token. */
    readonly screen: string;
    /** Where its AI app asks before a tool call. */
    readonly gate: string;
  };
  /** Everything of Mivo's own lies in it: the application's folder where this Runtime is part of one. */
  readonly ownFolder: string;
  /** Whether limits on whole folders cannot be held here where bubblewrap would do it. */
  lacksFence(): Promise<FenceLack | null>;
  /**
   * The words before the command of a program that works for no coworker: an AI app that is only asked about itself, and may be
   * anything of that name, or what installs a connector. `writes`: a folder below `connectors` that it fills.
   */
  fenceForLooks(writes?: string): Promise<readonly string[]>;
  /** In which AI apps are started. */
  readonly environment: Readonly<Record<string, string>>;
  now(): number;
  readonly log: Log;
}

/** Something that happened, told to whoever listens: the event socket, tools that wait, the scheduler. */
export type Notice =
  | { readonly type: "event"; readonly session_id: string; readonly event: SessionEvent }
  | {
      readonly type: "text_delta";
      readonly session_id: string;
      readonly message_id: string;
      readonly delta: string;
    }
  | { readonly type: "session"; readonly status: SessionStatus }
  | {
      readonly type: "record";
      readonly collection: string;
      readonly id: string;
      /** Zero for a record that is gone. */
      readonly version: number;
      readonly created_at?: number;
    }
  | { readonly type: "tools" }
  /** The application has said whose account is used on this computer: another one than before, or still the same. */
  | { readonly type: "account"; readonly account: RecordOwner | null; readonly isAnother: boolean };

export interface Notices {
  publish(notice: Notice): void;
  /** Listeners run in the order in which they came; one that throws does not keep the others from running. */
  subscribe(listener: (notice: Notice) => void): () => void;
}
