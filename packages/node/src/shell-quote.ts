/** A text as one word of a command that a shell reads. */
export const quoteForShell = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`;
