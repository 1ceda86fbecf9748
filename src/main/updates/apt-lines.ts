import { escapePattern } from "@mivo/shared/redaction/credential-policy";

// What a failed package installation may say in a report: known sentences without names, paths and numbers.

type KnownLine = readonly [pattern: RegExp, canonical: string | ((match: RegExpExecArray) => string)];

const LOCK = "(?:/var/lib/dpkg/lock(?:-frontend)?|/var/cache/apt/archives/lock)";
const PACKAGE = "[^\\s:]+(?::\\w+)?";

/** A sentence that is kept as it is. */
const verbatim = (text: string): KnownLine => [
  new RegExp(`^${escapePattern(text).replace(/^E:/, "E(?:rror)?:")}$`),
  text,
];

const KNOWN_LINES: readonly KnownLine[] = [
  [
    /^E(?:rror)?: Sub-process (?:\/.*\bdpkg|‹path›) returned an error code \(([1-9]\d{0,2})\)$/,
    ([, code]) => `E: Sub-process ‹path› returned an error code (${code})`,
  ],
  verbatim("pkexec must be setuid root"),
  verbatim("Error executing command as another user: Not authorized"),
  verbatim("Error executing command as another user: No authentication agent found."),
  [/^E(?:rror)?: Unable to locate package \S+$/, "E: Unable to locate package ‹package›"],
  [
    new RegExp(
      `^E(?:rror)?: Could not get lock (?:${LOCK}|‹lock›)\\. It is held by process (?:\\d+ \\(.+\\)|‹process›)$`,
    ),
    "E: Could not get lock ‹lock›. It is held by process ‹process›",
  ],
  [
    /^E(?:rror)?: Unable to acquire the dpkg frontend lock (?:\(\/var\/lib\/dpkg\/lock-frontend\)|‹lock›)(?:, is another process using it\?)?$/,
    "E: Unable to acquire the dpkg frontend lock ‹lock›",
  ],
  [
    new RegExp(`^dpkg: dependency problems prevent configuration of ${PACKAGE}:$`),
    "dpkg: dependency problems prevent configuration of ‹package›:",
  ],
  verbatim("dependency problems - leaving unconfigured"),
  verbatim("E: Unable to correct problems, you have held broken packages."),
  [/^dpkg: error processing archive .+ \(--unpack\):$/, "dpkg: error processing archive ‹path› (--unpack):"],
  [
    /^E(?:rror)?: Unsupported file .+ given on commandline$/,
    "E: Unsupported file ‹path› given on commandline",
  ],
  [
    /^E(?:rror)?: Unmet dependencies\.(?: Try '.+' with no packages \(or specify a solution\)\.)?$/,
    "E: Unmet dependencies.",
  ],
  [
    new RegExp(`^(?:${PACKAGE} : )?Depends: ${PACKAGE}(?: \\([<>=]+ \\S+\\))? but it is not installable$`),
    "Depends: ‹package› but it is not installable",
  ],
  verbatim("E: Packages need to be removed but remove is disabled."),
];

/** The form in which a report may carry a line of apt, or nothing for a line that nobody vouches for. */
export function classifyAptLine(line: string): string | undefined {
  for (const [pattern, canonical] of KNOWN_LINES) {
    const match = pattern.exec(line);
    if (match && Number(match[1] ?? 0) <= 255)
      return typeof canonical === "string" ? canonical : canonical(match);
  }
  return undefined;
}
