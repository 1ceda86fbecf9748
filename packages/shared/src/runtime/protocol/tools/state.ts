import { z } from "zod";
import { JsonValueSchema } from "../../../values/json";
import { GroupIdSchema } from "../ids";
import { defineTools } from "./define";

const key = () => z.string().min(1).max(256);
/** The session's own group; any other is refused. */
const group = { group_id: GroupIdSchema.optional() };
const entry = { key: z.string(), version: z.int().min(0), value: JsonValueSchema };

/** Values that a coworker's session shares with the Runtime: what it asks for, and the answers. */
export const stateTools = defineTools({
  state_set: {
    input: () => z.object({ key: key(), value: JsonValueSchema, ...group }),
    output: () => z.object({ version: z.int().min(1) }),
  },
  state_get: {
    input: () => z.object({ key: key(), ...group }),
    /** Version 0 and null where nothing was written yet. */
    output: () => z.object(entry),
  },
  state_list: {
    input: () => z.object(group),
    output: () => z.object({ entries: z.array(z.object(entry)) }),
    retryableRead: true,
  },
});
