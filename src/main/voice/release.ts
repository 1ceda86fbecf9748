import { DigestSchema } from "@mivo/shared/values/digest";
import { VoiceIdSchema } from "@mivo/shared/voice/contract";
import { z } from "zod";
import { buildSettings } from "../app/build-settings";
import { VOICE_PROTOCOL } from "./protocol";

// What there is to download before Mivo can speak: one release of the voice engine, and models. Each file is used only
// with the size and the digest that this build names.

const SEGMENT = "[A-Za-z0-9_-][A-Za-z0-9_.-]*";

export const ReleaseFileSchema = z.strictObject({
  /** Below the release's folder. */
  path: z.string().regex(new RegExp(`^${SEGMENT}(?:/${SEGMENT})*$`)),
  size: z.int().positive(),
  sha256: DigestSchema,
});
export type ReleaseFile = z.infer<typeof ReleaseFileSchema>;

export const ReleaseDownloadSchema = ReleaseFileSchema.extend({ url: z.url(), license: z.url().optional() });
export type ReleaseDownload = z.infer<typeof ReleaseDownloadSchema>;

/** System and processor, as Node names them. */
const VoicePlatformSchema = z.enum(["linux-x64", "darwin-arm64", "win32-x64"]);
export type VoicePlatform = z.infer<typeof VoicePlatformSchema>;

export const VoiceReleaseSchema = z.strictObject({
  tag: z.string().regex(/^v[\w.-]+$/),
  protocol: z.literal(VOICE_PROTOCOL.speech),
  platforms: z.partialRecord(
    VoicePlatformSchema,
    z.strictObject({ archive: ReleaseDownloadSchema, executable: ReleaseFileSchema }),
  ),
  /** What the engine needs besides to hold phone calls; it looks for that beside itself. */
  calls: ReleaseDownloadSchema.optional(),
  /** How Norwegian words are said. */
  lexicon: ReleaseDownloadSchema,
  voices: z.record(
    VoiceIdSchema,
    z.strictObject({ model: ReleaseDownloadSchema, style: ReleaseDownloadSchema }),
  ),
});
export type VoiceRelease = z.infer<typeof VoiceReleaseSchema>;

/** null in a build that has no voices. */
export const VOICE_RELEASE: VoiceRelease | null = VoiceReleaseSchema.nullable().parse(
  buildSettings.speech.voice,
);
