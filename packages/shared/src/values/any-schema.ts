import type { z } from "zod";
import type { ZodMiniType } from "zod/mini";

/** What the bridge itself checks is in zod's small form, since every start waits for the bridge. */
export type AnySchema = z.ZodType | ZodMiniType;
