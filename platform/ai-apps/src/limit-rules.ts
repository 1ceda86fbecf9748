// What a scripted model makes of a person's rule for its coworkers: a few dozen usual sentences in three languages.

type Patterns = Readonly<
  Partial<Record<"paths" | "read_paths" | "commands" | "hosts" | "tools" | "mcp_tools", readonly string[]>>
> & {
  readonly kind: string;
};

/** Begins of words, as the sentence has them without accents and in small letters. */
const ACTS: readonly (readonly [
  words: string,
  limit: (places: readonly string[], about: About) => Patterns | null,
])[] = [
  ["push empurr pusher", () => ({ kind: "runCommand", commands: ["git push"] })],
  ["publish publi publiser", () => ({ kind: "runCommand", commands: ["npm publish", "git push"] })],
  [
    "install instal installer",
    () => ({
      kind: "installSoftware",
      commands: ["npm install", "npm i", "pip install", "apt* install", "brew install"],
    }),
  ],
  [
    "mail e-mail email epost e-post mensag message melding",
    (_, { isPartial }) => (isPartial ? null : { kind: "sendMessage", mcp_tools: ["*/send*", "*/reply*"] }),
  ],
  ["delet remov erase apag exclu delet slett fjern", (paths) => ({ kind: "deleteFiles", paths })],
  ["move mover flytt rename renome", (paths) => ({ kind: "moveFiles", paths })],
  [
    "read look open ler leia abr les apn",
    (places, { hosts }) =>
      hosts.length > 0 ? { kind: "openWebsite", hosts } : { kind: "readFiles", read_paths: places },
  ],
  [
    "chang edit modif write touch alter escrev mex endr rediger skriv ror",
    (paths) => ({ kind: "editFiles", paths }),
  ],
  [
    "visit web internet site acess nett besok",
    (_, { hosts }) => ({ kind: "openWebsite", hosts: hosts.length > 0 ? hosts : ["*"] }),
  ],
  ["command comando kommando terminal", () => ({ kind: "runCommand", tools: ["runCommand"] })],
];

interface About {
  readonly hosts: readonly string[];
  /** It is about some cases of what it names, which patterns cannot tell from the others. */
  readonly isPartial: boolean;
}

const OUTSIDE = /\b(?:outside|except|fora d[eoa]s?|exceto|utenfor|unntatt)\b/;
const PARTIAL = /\b(?:customers?|clients?|clientes?|kunde\w*|strangers?|estranhos?|fremmede)\b/;
const FILLING = new Set(
  "of de do da i in the a o os as my minha meu min mitt folder pasta mappe mappen files file arquivos filer anything nada noe".split(
    " ",
  ),
);

/** The answer to the Runtime's question about a rule, as a model would write it. */
export function limitPatterns(rule: string): string {
  const text = rule
    .normalize("NFD")
    .replace(/\p{Diacritic}/gu, "")
    .replaceAll("ø", "o")
    .toLowerCase();
  const named = [
    ...rule.matchAll(/[`"']([^`"']+)[`"']|((?:~|\.{0,2})?[\w.-]*\/[\w./*-]*|\b[\w-]+\.[a-z]{2,5}\b)/g),
  ].map(([, quoted, plain = ""]) => quoted ?? plain);
  const hosts = named.filter((name) => /^[\w-]+(?:\.[\w-]+)*\.(?:com|org|net|no|br|test|dev)$/.test(name));
  const places = named.filter((name) => !hosts.includes(name));
  const [before = "", after] = text.split(OUTSIDE);
  const outside = after
    ?.trim()
    .split(/[\s.,]+/)
    .find((word) => !FILLING.has(word));
  const exceptions = after === undefined ? [] : places.length > 0 ? places : outside ? [`${outside}/`] : [];
  const paths =
    exceptions.length > 0
      ? ["/**", ...exceptions.map((place) => `!${place}`)]
      : places.length > 0
        ? places
        : ["/**"];
  const words = before.split(/[^\w-]+/);
  const about = { hosts, isPartial: PARTIAL.test(text) };
  for (const [begins, limit] of ACTS) {
    if (!words.some((word) => begins.split(" ").some((begin) => word.startsWith(begin)))) continue;
    const found = limit(paths, about);
    if (found) return JSON.stringify({ ...found, standard: null });
  }
  return JSON.stringify({ kind: null, standard: `Keep to this in all that you do: ${rule}` });
}
