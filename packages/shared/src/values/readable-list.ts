import { z } from "zod";

/** A list that others have written, or another version: what cannot be read in it is left out alone. */
export const readableList = <Entry>(entry: z.ZodType<Entry>) =>
  z.array(z.unknown()).transform((list): readonly Entry[] =>
    list.flatMap((one) => {
      const read = entry.safeParse(one);
      return read.success ? [read.data] : [];
    }),
  );
