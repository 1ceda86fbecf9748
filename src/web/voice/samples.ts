import type { VoiceId } from "@mivo/shared/voice/contract";
import alex from "./samples/alex.ogg";
import beatriz from "./samples/beatriz.ogg";
import heart from "./samples/heart.ogg";
import ingrid from "./samples/ingrid.ogg";
import lars from "./samples/lars.ogg";
import puck from "./samples/puck.ogg";

/** How each voice sounds, before anything is downloaded. */
export const VOICE_SAMPLE_CLIPS: Readonly<Record<VoiceId, string>> = {
  Heart: heart,
  Puck: puck,
  Ingrid: ingrid,
  Lars: lars,
  Beatriz: beatriz,
  Alex: alex,
};
