import type { PushMember, RequestMember } from "./channels";
import type { accountRequests } from "./requests/account";
import type { appRequests } from "./requests/app";
import type { connectorRequests } from "./requests/connectors";
import type { BridgeRequest, RequestArguments } from "./requests/define";
import type { dictationRequests } from "./requests/dictation";
import type { engineRequests } from "./requests/engines";
import type { folderRequests } from "./requests/folders";
import type { marketplaceRequests } from "./requests/marketplace";
import type { relayRequests } from "./requests/relay";
import type { reportRequests } from "./requests/reports";
import type { runtimeRequests } from "./requests/runtime";
import type { viewRequests } from "./requests/views";
import type { voiceRequests } from "./requests/voice";
import type { windowRequests } from "./requests/window";

/** All requests that are served, by the member that sends them. */
type Requests = typeof accountRequests &
  typeof appRequests &
  typeof connectorRequests &
  typeof dictationRequests &
  typeof engineRequests &
  typeof folderRequests &
  typeof marketplaceRequests &
  typeof relayRequests &
  typeof reportRequests &
  typeof runtimeRequests &
  typeof viewRequests &
  typeof voiceRequests &
  typeof windowRequests;

type Unsubscribe = () => void;

/** Sends a request and gives the reply. */
export type Send = (payload?: unknown) => Promise<unknown>;
/** The same, for a request whose payload is known. */
type Ask<Request extends BridgeRequest> = (...payload: RequestArguments<Request>) => Promise<unknown>;
/** Calls the listener with what is pushed, until the returned function is called. */
export type Listen = (listener: (body: unknown) => void) => Unsubscribe;

/** What the page can do on this build; a screen hides what a false flag names. */
export type BridgeFeature =
  | "localCopy"
  | "localHost"
  | "health"
  /** The page draws the title bar; false where the system does. */
  | "windowControls"
  | "engineSetup"
  | "loginItem"
  | "notifications"
  | "nativePicker"
  | "openLocally"
  | "coworkerFolders"
  | "skills"
  | "marketplacePublish"
  | "hardLimits"
  | "projectSecrets"
  | "trust"
  | "engineSettings"
  | "relayConnect"
  | "browserHandoff"
  | "signIn";

/** Members that do more than pass a request or a push along, or that use no channel. */
type OwnMembers = {
  /** On macOS only. */
  readonly macPermissions?: Send;
  readonly onDictationSpeechCancel: (listener: (sessionId: string) => void) => Unsubscribe;
  readonly onComputerUseNotice: (listener: () => void) => Unsubscribe;
  readonly features: Readonly<Record<BridgeFeature, boolean>>;
  /** Asks the host's copy of records and sessions. The desktop keeps none and answers nothing. */
  readonly localCopy: (request: object) => Promise<unknown>;
  /** Signs in to a connector for a page that is away from the Runtime's computer; the desktop has no such member. */
  readonly connectorSignIn?: Send;
  /** Scheme of the links that lead back to the app; "" in a build that registers none. */
  readonly connectorReturnScheme?: string;
  /** Path of a file that the person dropped on the page. */
  readonly pathForFile: (file: object) => string;
};

/**
 * The object `mivo` on the page's global object, the page's only way to the main process. What crosses is
 * unknown here: each side checks what it gets against the shape that the channel's payload or reply has.
 */
export type MivoBridge = OwnMembers & {
  readonly [Member in Exclude<RequestMember, keyof OwnMembers | keyof Requests>]: Send;
} & {
  readonly [Member in keyof Requests]: Ask<Requests[Member]>;
} & {
  readonly [Member in Exclude<PushMember, keyof OwnMembers>]: Listen;
};
