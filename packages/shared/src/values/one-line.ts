/** A text without its line breaks and its needless white space. */
export const inOneLine = (text: string): string => text.replace(/\s+/g, " ").trim();
