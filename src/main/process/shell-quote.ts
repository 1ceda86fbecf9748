/** A text as one word of a command that a person's shell reads. */
export const quoteForShell = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`;
