import { parseJson } from "@mivo/shared/values/json";
import type { z } from "zod";
import { refuse } from "./refusal";

// A caller that reads on names the place by a cursor, of which it need not understand anything.

export const writeCursor = (place: object): string =>
  Buffer.from(JSON.stringify(place)).toString("base64url");

export function readCursor<Place>(schema: z.ZodType<Place>, cursor: string): Place {
  const place = schema.safeParse(parseJson(Buffer.from(cursor, "base64url").toString()));
  return place.success ? place.data : refuse("invalid_params", "There is no such page", { field: "cursor" });
}
