/**
 * What an AI app is told to add to its own environment for a connector. Every app has its connectors inherit that, with
 * the secrets of the coworker's commands and of other connectors in it: these get no value there.
 */
export const ownVariables = (
  own: Readonly<Record<string, string>>,
  withheld: readonly string[],
): Readonly<Record<string, string>> => ({
  ...Object.fromEntries(withheld.map((name) => [name, ""])),
  ...own,
});
