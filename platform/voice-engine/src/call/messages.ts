import { IceServerSchema } from "@mivo/shared/phone/protocol";
import { z } from "zod";

const about = { version: z.literal(2), id: z.string() };
const turn_id = z.string();

/** What Mivo writes about a call, a line each. */
export const CallMessageSchema = z.discriminatedUnion("type", [
  z.object({
    ...about,
    type: z.literal("webrtc_open"),
    sdp: z.string(),
    ice_servers: z.array(IceServerSchema),
  }),
  z.object({ ...about, type: z.literal("webrtc_ice"), candidate: z.string() }),
  z.object({ ...about, type: z.literal("webrtc_begin_turn"), turn_id }),
  z.object({
    ...about,
    type: z.literal("webrtc_end_turn"),
    turn_id,
    markers: z.object({ false_stop: z.boolean(), clipped_start: z.boolean() }),
  }),
  /** Followed by a frame of sound. */
  z.object({ ...about, type: z.literal("webrtc_reply_pcm"), turn_id }),
  z.object({ ...about, type: z.literal("webrtc_close") }),
]);
export type CallMessage = z.infer<typeof CallMessageSchema>;
type Message<Type extends CallMessage["type"]> = Extract<CallMessage, { readonly type: Type }>;
export type OpenMessage = Message<"webrtc_open">;
export type TurnMarkers = Message<"webrtc_end_turn">["markers"];
