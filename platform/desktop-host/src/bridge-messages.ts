import type { BridgeHost } from "../../../src/bridge/host";

/** The world of its own in which the bridge script runs, and the one binding that only this world has. */
export const BRIDGE_WORLD = "mivo-bridge";
export const BRIDGE_BINDING = "mivoSend";

/** What the bridge's world hears: the answer to one of its requests, or a push on a channel. */
export type ToBridge =
  | readonly ["answer", requestId: number, value: unknown]
  | readonly ["failure", requestId: number, message: string]
  | readonly ["push", channel: string, body: unknown];

/** What the bridge's world sends. */
export type FromBridge =
  | readonly ["request", requestId: number, channel: string, payload: unknown]
  | readonly ["signal", signal: PageSignal];

/** What only the page's process notices although it belongs to the window. */
export type PageSignal = "focus" | "blur" | "placed";

/** What the script of the bridge's world finds as `setup` when it starts. */
export interface BridgeSetup {
  readonly argv: readonly string[];
  readonly platform: BridgeHost["platform"];
  /** Ends of the host names under which the application's own pages run. */
  readonly hosts: readonly string[];
  /** The bridge script, as the function that a CommonJS file is. */
  readonly run: (exports: object, module: { exports: object }) => void;
}
