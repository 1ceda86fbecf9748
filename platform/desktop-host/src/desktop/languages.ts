/** The languages of the person's environment, the most preferred first, as the system's own programs read them. */
export function preferredLanguages({
  LANGUAGE = "",
  LC_ALL,
  LC_MESSAGES,
  LANG,
}: Readonly<Record<string, string | undefined>>): readonly string[] {
  const locale = toTag(LC_ALL || LC_MESSAGES || LANG || "C");
  // Whoever wants no language at all has no list of them either.
  const tags = locale.length > 0 ? [...LANGUAGE.split(":").flatMap(toTag), ...locale] : [];
  // Dates and numbers would take much longer to ask, and the browser starts only after this.
  return tags.length > 0 ? [...new Set(tags)] : [new Intl.PluralRules().resolvedOptions().locale];
}

/** "nb_NO.UTF-8" is "nb-NO"; "C", "POSIX" and what is no locale are none. */
function toTag(locale: string): readonly string[] {
  const [name = ""] = locale.split(/[.@]/);
  if (name === "" || name === "C" || name === "POSIX") return [];
  try {
    return Intl.getCanonicalLocales(name.replaceAll("_", "-"));
  } catch {
    return [];
  }
}
