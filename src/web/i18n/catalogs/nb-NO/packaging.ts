/*
 * Two fixed Bokmål strings, a one-line summary and a longer description of the product, with no
 * slots to fill.
 */
import type { EN_PACKAGING } from "../en/packaging";
import type { Translation } from "../join";

export const NB_PACKAGING: Translation<typeof EN_PACKAGING> = {
  "packaging.summary": "En AI-teamkollega som får jobben gjort",
  "packaging.description":
    "Si hva du trenger, for eksempel å sortere fakturaene dine, så gjør Mivo jobben. Den bruker Claude eller ChatGPT som du allerede betaler for, krever ingen koding og spør før noe risikabelt.",
};
