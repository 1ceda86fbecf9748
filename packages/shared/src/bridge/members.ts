import type { CHANNELS } from "./channels";

type ChannelUse = (typeof CHANNELS)[keyof typeof CHANNELS];
type RequestMember = Extract<ChannelUse, { readonly request: string }>["request"];
type PushMember = Extract<ChannelUse, { readonly push: string }>["push"];

type Unsubscribe = () => void;

/** Sends a request and gives the reply. */
export type Send = (payload?: unknown) => Promise<unknown>;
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
  readonly [Member in Exclude<RequestMember, keyof OwnMembers>]: Send;
} & {
  readonly [Member in Exclude<PushMember, keyof OwnMembers>]: Listen;
};
