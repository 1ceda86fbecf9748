const MARKS =
  /\b(?:(?:[Ee]xit(?:ed with)? code|[Ss]tatus(?: code)?|Error)\W{1,3}\d{1,3}|[A-Za-z]{0,40}(?:Error|Exception)|[a-z]{1,20}(?:_[a-z]{1,20}){0,3}_error)\b/g;

/** What an error is called, and the number that it gives. Its other words may quote a command, or what was said. */
export const errorMarks = (text: string): string => [...new Set(text.match(MARKS))].join(", ") || "…";
