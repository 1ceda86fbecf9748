import type { Protocol } from "devtools-protocol";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping";

export type Commands = ProtocolMapping.Commands;
export type Events = ProtocolMapping.Events;

export type ScreenInfo = Protocol.Emulation.ScreenInfo;
export type WindowBounds = Protocol.Browser.Bounds;
export type PausedRequest = Protocol.Fetch.RequestPausedEvent;
