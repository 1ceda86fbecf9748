import { CATALOGUE_KEY } from "@mivo/shared/i18n/locales";

/** What a translation of an English table has to hold: the same keys, each with a text. */
export type Translation<English> = Readonly<Record<keyof English, string>>;

type Table = Readonly<Record<string, string>>;

type Intersection<Union> = (Union extends unknown ? (each: Union) => void : never) extends (
  all: infer All,
) => void
  ? All
  : never;

/** Puts the tables of one language together. Faults of the tables stop the tests, and every page that is not built. */
export function joinTables<const Tables extends readonly Table[]>(
  ...tables: Tables
): Intersection<Tables[number]> {
  // No start needs to look again at two thousand texts that cannot have changed.
  if (import.meta.env.PROD) return Object.assign({}, ...tables);
  const joined: Record<string, string> = {};
  const faults: string[] = [];
  for (const table of tables) {
    for (const [key, text] of Object.entries(table)) {
      if (!CATALOGUE_KEY.test(key)) faults.push(`${key}: not a message key`);
      if (key in joined) faults.push(`${key}: stands in two tables`);
      if (text === "" || text.trim() !== text) faults.push(`${key}: empty, or with white space around it`);
      joined[key] = text;
    }
  }
  if (faults.length > 0) throw new Error(`Faulty message catalog:\n${faults.join("\n")}`);
  return joined as Intersection<Tables[number]>;
}
