/*
 * Holds the Norwegian wording for removing a teammate from Mivo and for renaming one, keyed like
 * the English table.
 */
import type { EN_COWORKER } from "../en/coworker";
import type { Translation } from "../join";

/**
 * In the removal text the exact =0 branch wins over the plural categories. Count 0 gives "de
 * opplærte oppgavene" with no number or schedules, 1 gives "den 1 opplærte oppgaven og
 * tidsplanene", and 3 gives "de 3 opplærte oppgavene og tidsplanene".
 */
export const NB_COWORKER: Translation<typeof EN_COWORKER> = {
  "coworker.removeMivo.title": "Fjerne {agent} fra Mivo?",
  "coworker.removeMivo.body":
    "Dette sletter {agent}, {count, plural, =0 {de opplærte oppgavene} one {den # opplærte oppgaven og tidsplanene} other {de # opplærte oppgavene og tidsplanene}}, og det som er lært: filene i Mivo og egen teamkollegamappe i hvert prosjekt. Samtalene blir arkivert, og finnes fortsatt i Aktivitet. Ingenting annet i prosjektmappene røres.",
  "coworker.removeMivo.confirm": "Fjern fra Mivo",
  "coworker.rename.title": "Gi teamkollegaen nytt navn",
};
