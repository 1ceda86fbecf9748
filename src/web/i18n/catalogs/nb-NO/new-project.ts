/*
 * Provides the Bokmål text for creating a project from a folder: choosing or dropping one, picking
 * a suggestion, browsing folders on the computer where Mivo runs, and recovering from an archived
 * project or a failed creation. Counts and names are filled in at format time, and the noun
 * endings are picked by ICU plural branches.
 */
import type { EN_NEW_PROJECT } from "../en/new-project";
import type { Translation } from "../join";

/**
 * Bokmål uses "one" for 1 and "other" for the remaining whole numbers, zero included, so
 * folderMeta ends in "1 fil", "3 filer" or "0 filer". In suggestions.meta, {when} sits in the
 * middle of a phrase, so its value has to read well there: "i går" with a count of 2 gives "Brukt
 * med … i går · 2 samtaler". The saveFailed body tells the user to use "Velg en mappe", which is
 * the wording of newProject.choose, so the two should change together.
 */
export const NB_NEW_PROJECT: Translation<typeof EN_NEW_PROJECT> = {
  "newProject.title": "Nytt prosjekt",
  "newProject.body":
    "Velg en mappe på datamaskinen din som teamkollegene dine kan jobbe i. Filene dine blir liggende der de er.",
  "newProject.chooseAnother": "Velg en annen mappe",
  "newProject.create": "Opprett prosjekt",
  "newProject.choose": "Velg en mappe",
  "newProject.drop": "eller dra en hit",
  "newProject.folderMeta": "{path} · {count, plural, one {# fil} other {# filer}}",
  "newProject.change": "Endre",
  "newProject.suggestions.title": "Forslag fra KI-appene dine",
  "newProject.suggestions.meta":
    "Brukt med {engine} {when} · {count, plural, one {# samtale} other {# samtaler}}",
  "newProject.suggestions.showAll": "Vis alle ({count})",
  "newProject.suggestions.showFewer": "Vis færre",
  "newProject.suggestions.filter": "Filtrer mapper",
  "newProject.suggestions.noMatches": "Fant ingen mapper.",
  "newProject.suggestions.loading": "Ser etter mapper som KI-appene dine har jobbet i…",
  "newProject.suggestions.loadFailed":
    "Vi kunne ikke laste inn forslagene. Du kan fortsatt velge en mappe selv.",
  "newProject.browser.title": "Velg en mappe",
  "newProject.browser.body":
    "Dette er mappene på datamaskinen der Mivo kjører. Filene dine blir liggende der de er.",
  "newProject.browser.places": "Steder",
  "newProject.browser.up": "Én mappe opp",
  "newProject.browser.choose": "Velg denne mappen",
  "newProject.browser.empty": "Det er ingen mapper her.",
  "newProject.browser.noPlaces": "Mivo på datamaskinen din har ingen mapper å vise.",
  "newProject.archived":
    "Mappen hører til prosjektet {project}, som er arkivert. Gjenopprett det for å fortsette der.",
  "newProject.restore": "Gjenopprett prosjekt",
  "newProject.saveFailed.title": "Kunne ikke opprette prosjektet",
  "newProject.saveFailed.body": "Bruk Velg en mappe for å velge denne mappen, og opprett prosjektet på nytt.",
  "newProject.createFailed.title": "Kunne ikke opprette prosjektet",
  "newProject.createFailed.body": "Prøv igjen. Hvis problemet fortsetter, kan du rapportere det.",
};
