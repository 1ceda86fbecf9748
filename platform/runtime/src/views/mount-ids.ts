import { createHash } from "node:crypto";
import { seal, unseal } from "@mivo/node/sealed";
import { z } from "zod";

/** Which file a view shows. */
const ViewTargetSchema = z.object({ root: z.string(), entry: z.string() });
export type ViewTarget = z.infer<typeof ViewTargetSchema>;

interface MountIds {
  create(target: ViewTarget): string;
  /** Null for an id that was not given out under this key. */
  read(id: string): ViewTarget | null;
}

/**
 * Ids that hold, sealed, what they stand for: a text that a person was writing when the Runtime died can still be saved
 * through the next one.
 */
export function createMountIds(ownerKey: string): MountIds {
  const key = createHash("sha256").update(`views:${ownerKey}`).digest();
  return {
    create: (target) => seal(key, JSON.stringify(target)).toString("base64url"),
    read(id) {
      try {
        return ViewTargetSchema.parse(JSON.parse(unseal(key, Buffer.from(id, "base64url"))));
      } catch {
        return null;
      }
    },
  };
}
