import type { ItemKind } from "@mivo/shared/marketplace/contract";
import type { ExportFile } from "@mivo/shared/marketplace/export";

// Which of an item's files the publish dialog offers at first. What looks private starts unselected; the
// person has the last word.

const PRIVATE_FOLDER =
  /^(?:data|outputs?|memory|memories|transcripts?|history|histories|schedules?|credentials?|hooks?|\.(?:git|agents|ssh|mivo|claude|codex|cursor))$/;

const PRIVATE_FILE =
  /^(?:memory\.md|(?:training|learned|teaching|coworker|settings|settings\.local)\.json|limits\.md|hard-limit-.*\.md|(?:config|runtime)\.toml|(?:\.env|secrets?|credentials)(?:\..*)?|id_(?:rsa|ed25519)|.*\.(?:pem|key))$/s;

const PRIVATE_TEXT: readonly RegExp[] = [
  // Paths of this computer: a Windows drive, a network share, a Unix system folder.
  /(?<![a-z0-9])[a-z]:[\\/]/i,
  /\\\\[\w.-]+\\/,
  /(?:^|[\s"'`(=])\/(?:home|users|volumes|private|tmp|var|etc|opt|mnt|media|root|usr|srv|run|dev|proc|sys|library|applications|system)\//im,
  // Private keys and access tokens.
  /-----BEGIN [a-z0-9 ]*PRIVATE KEY/i,
  /\b(?:sk-|ghp_|github_pat_)\w{16}/i,
  // A key, token or password that gets a value, with its name in quotes or not.
  /(?:api[ _-]?key|access[ _-]?token|password)["']?[ \t]*[:=][ \t]*(?:"[^"\r\n$]+"|'[^'\r\n]+'|(?!(?:none|null|undefined)(?![\w+/=-]))[\w+/=-]+(?=[ \t]*(?:$|[\r\n;,#}])))/im,
  // Sessions and groups of the Runtime.
  /\b(?:ses|grp)_[a-z0-9]/i,
];

/** Whether a file is left out until the person chooses it. */
export function isPrivateExportFile(file: ExportFile, kind: ItemKind): boolean {
  const segments = file.path.toLowerCase().split("/");
  if (kind === "coworker" && segments[0] === "work") return true;
  if (segments.some((segment) => PRIVATE_FOLDER.test(segment) || PRIVATE_FILE.test(segment))) return true;
  const { text } = file;
  return text !== null && PRIVATE_TEXT.some((pattern) => pattern.test(text));
}

/** The selected paths: all that is not private at first, later the person's choice as far as it still exists. */
export function defaultExportSelection(
  isFresh: boolean,
  previous: readonly string[],
  files: readonly ExportFile[],
  kind: ItemKind,
): string[] {
  if (isFresh) return files.filter((file) => !isPrivateExportFile(file, kind)).map((file) => file.path);
  const existing = new Set(files.map((file) => file.path));
  return previous.filter((path) => existing.has(path));
}
