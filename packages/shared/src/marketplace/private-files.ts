import { hasSecret } from "../redaction/secrets-in-text";
import type { ExportFile } from "./export";
import type { ItemKind } from "./items";

// Which of an item's files are no part of a publication. The publish dialog does not select them, and the Runtime
// neither publishes them nor takes files by these names from others.

const PRIVATE_FOLDER =
  /^(?:data|outputs?|memory|memories|transcripts?|history|histories|schedules?|credentials?|hooks?|\.(?:git|agents|ssh|mivo|claude|codex|cursor))$/;

const PRIVATE_FILE =
  /^(?:memory\.md|(?:training|learned|teaching|coworker|settings|settings\.local)\.json|limits\.md|hard-limit-.*\.md|(?:config|runtime)\.toml|(?:\.env|secrets?|credentials)(?:\..*)?|id_(?:rsa|ed25519)|.*\.(?:pem|key))$/s;

const PRIVATE_TEXT: readonly RegExp[] = [
  // Paths of this computer: a Windows drive, a network share, a Unix system folder.
  /(?<![a-z0-9])[a-z]:[\\/]/i,
  /\\\\[\w.-]+\\/,
  /(?:^|[\s"'`(=])\/(?:home|users|volumes|private|tmp|var|etc|opt|mnt|media|root|usr|srv|run|dev|proc|sys|library|applications|system)\//im,
  // Sessions and groups of the Runtime.
  /\b(?:ses|grp)_[a-z0-9]/i,
];

/** Whether the name alone of a file, or of a folder, tells that it stays with the person. */
export function isPrivateExportPath(path: string, kind: ItemKind): boolean {
  const segments = path.toLowerCase().split("/");
  if (kind === "coworker" && segments[0] === "work") return true;
  return segments.some((segment) => PRIVATE_FOLDER.test(segment) || PRIVATE_FILE.test(segment));
}

export const isPrivateExportFile = (
  { path, text }: Pick<ExportFile, "path" | "text">,
  kind: ItemKind,
): boolean =>
  isPrivateExportPath(path, kind) ||
  (text !== null && (PRIVATE_TEXT.some((pattern) => pattern.test(text)) || hasSecret(text)));
