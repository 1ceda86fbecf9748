import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { z } from "zod";

/** Which file a view shows. */
const ViewTargetSchema = z.object({ root: z.string(), entry: z.string() });
export type ViewTarget = z.infer<typeof ViewTargetSchema>;

export interface MountIds {
  create(target: ViewTarget): string;
  /** Null for an id that was not given out under this key. */
  read(id: string): ViewTarget | null;
}

const CIPHER = "aes-256-gcm";
const IV_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Ids that hold, sealed, what they stand for: a text that a person was writing when the Runtime died can still be saved
 * through the next one.
 */
export function createMountIds(ownerKey: string): MountIds {
  const key = createHash("sha256").update(`views:${ownerKey}`).digest();
  return {
    create(target) {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv(CIPHER, key, iv);
      const sealed = Buffer.concat([cipher.update(JSON.stringify(target)), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString("base64url");
    },
    read(id) {
      const bytes = Buffer.from(id, "base64url");
      if (bytes.length <= IV_BYTES + TAG_BYTES) return null;
      try {
        const opener = createDecipheriv(CIPHER, key, bytes.subarray(0, IV_BYTES));
        opener.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
        const target = Buffer.concat([opener.update(bytes.subarray(IV_BYTES + TAG_BYTES)), opener.final()]);
        return ViewTargetSchema.parse(JSON.parse(target.toString()));
      } catch {
        return null;
      }
    },
  };
}
