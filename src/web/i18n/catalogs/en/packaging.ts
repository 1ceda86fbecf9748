/**
 * Holds the short and the long description for a software listing; EN_CATALOG doesn't name this
 * table among those it joins, so its texts are read from EN_PACKAGING.
 */
export const EN_PACKAGING = {
  // What a Linux software centre shows.
  "packaging.summary": "An AI teammate that gets the job done",
  "packaging.description":
    "Tell Mivo what you need, like sorting your invoices, and it does the job. It uses the Claude or ChatGPT you already pay for, needs no coding and asks before anything risky.",
} as const;
