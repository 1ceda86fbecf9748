import { config } from "zod/mini";

// What the bridge itself checks. Every page waits for the bridge before its own code runs, so this is imported late, and
// these schemas are in the small form of zod.

// The page's policy forbids code made from text; without this, zod tries whether it may.
config({ jitless: true });

export {
  ViewFrameRegisterSchema,
  ViewFrameReplySchema,
  ViewFrameRevokedSchema,
  ViewFrameRevokeSchema,
} from "@mivo/shared/bridge/view-frames";
export { DictationSpeechCancellation } from "@mivo/shared/dictation/cancellation";
