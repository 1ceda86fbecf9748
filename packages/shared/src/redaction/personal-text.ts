import { escapePattern, jsonEscaped } from "./credential-policy";
import { AFTER_ESCAPE } from "./value-end";

// What tells who the person is, or whom they work for: folder names, the home directory, e-mail addresses.

const CLAUDE_PROJECT_DIR =
  /(\.claude(?<=(?:(?<![\w.-])|\\[nrt])\.claude)[\\/]+projects[\\/]+)(?:[a-z0-9-](?:[a-z0-9 -]|%20)*(?=[\\/"'\r\n]|$)|(?:[a-z0-9-]|%20)+)/gi;
/** A Windows path that became the name of a folder, with dashes for what a name cannot hold. */
const ENCODED_USERS_PATH =
  /[a-z]--users-(?<=(?:(?<![\w.-])|\\[nrt])[a-z]--users-)(?:[a-z0-9-]|%20)+(?:(?<=-onedrive) +- +(?:[a-z0-9-]|%20| +(?=[a-z0-9%])(?![a-z]--))*)?/gi;
const ENCODED_ONEDRIVE = /OneDrive(?<=-OneDrive)-{3,}(?:[a-z0-9-]|%20)+/gi;
/** OneDrive's folder for an organisation, whose name follows. */
const ONEDRIVE_FOLDER =
  /(?:(?<![\w.-])(CloudStorage[\\/]+)OneDrive-|OneDrive(?<=[\\/]OneDrive)(?:(?: |%20)+-(?: |%20)+|-{2,}))(?:[^\\/:"*?<>|\r\n']|'(?=[\p{L}\p{N}]))+/giu;

export const redactUserFolders = (text: string): string =>
  text
    .replace(CLAUDE_PROJECT_DIR, "$1[redacted]")
    .replace(ENCODED_USERS_PATH, "[redacted]")
    .replace(ENCODED_ONEDRIVE, "[redacted]")
    .replace(ONEDRIVE_FOLDER, "$1[redacted]");

const homePatterns = new Map<string, readonly RegExp[]>();

const otherHomes = new Set<string>();

/** Hides one more home directory from now on: the system's need not be the one that the application was given. */
export function rememberHome(home: string): () => void {
  otherHomes.add(home);
  return () => otherHomes.delete(home);
}

/** Writes "~" for the home directory, however a text names it. */
export const redactHome = (text: string, home: string): string =>
  [home, ...otherHomes].flatMap(patternsFor).reduce((rest, pattern) => rest.replace(pattern, "~"), text);

function patternsFor(home: string): readonly RegExp[] {
  if (home.length < 2) return [];
  const patterns = homePatterns.get(home) ?? patternsOf(home);
  homePatterns.set(home, patterns);
  return patterns;
}

function patternsOf(home: string): readonly RegExp[] {
  // A file system may keep accents apart from their letters.
  const paths = [home, home.normalize("NFC"), home.normalize("NFD")].flatMap((path) => {
    const withSlashes = path.replaceAll("\\", "/");
    const [, drive, rest] = /^([a-z]):\/(.*)$/is.exec(withSlashes) ?? [];
    const inShell = drive === undefined ? [] : [`/${drive.toLowerCase()}/${rest}`];
    const inJson = jsonEscaped(path);
    return [jsonEscaped(inJson), inJson, path, withSlashes, ...inShell];
  });
  const folderName = home.replace(/[^A-Za-z0-9]/g, "-");
  // Windows names its folder for temporary files by the short form, such as C:\Users\ANALIM~1.
  const [profiles = ""] = /^[a-z]:\\.*\\/i.exec(home) ?? [];
  const shortForm = profiles.split("\\").map(escapePattern).join("[\\\\/]+");
  return [
    ...(profiles === "" ? [] : [new RegExp(`${shortForm}[^\\\\/~\\s]{1,6}~\\d+`, "gi")]),
    ...[...new Set(paths)].map((path) => new RegExp(escapePattern(path), "gi")),
    new RegExp(`(?:(?<![\\w.-])|${AFTER_ESCAPE})${folderName}(?![A-Za-z0-9])`, "gi"),
  ];
}

const EMAIL =
  /(?:(?<=\\[nrt])|(?<![\p{L}\p{N}\p{M}._%+-])(?!(?<=\\)[nrt]))[\p{L}\p{N}\p{M}._%+-]+@[\p{L}\p{N}\p{M}-]+(?:\.[\p{L}\p{N}\p{M}-]+)*\.[\p{L}\p{M}]{2,}/gu;

/** Replaces every e-mail address but the person's own. */
export function replaceEmails(text: string, marker: string, own?: string | null): string {
  if (!text.includes("@")) return text;
  const kept = own && comparable(own);
  return text.replace(EMAIL, (address) => (kept && comparable(address) === kept ? address : marker));
}

const comparable = (address: string) => address.normalize("NFC").toLowerCase();
