import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";

/** Every way to write the relay's settings that a line-by-line edit could damage. */
const OTHER_FORMS = [
  // A dotted key or an inline table.
  /^\s*(?:relay|"relay"|'relay')\s*[.=]/m,
  // A subtable, a quoted header, an array of tables.
  /^\s*\[\s*(?:relay\s*\.|["']relay["']|\[\s*["']?relay\b)/m,
  // A line of a multi-line string could pass for a table.
  /"""|'''/,
];

/** Sets the relay's address in a configuration; null when it is written in a form that is not understood. */
export function setRelayUrl(toml: string, url: string): string | null {
  if (OTHER_FORMS.some((form) => form.test(toml))) return null;
  const line = `url = ${JSON.stringify(url)}`;
  const lines = toml.split("\n");
  const header = lines.findIndex((entry) => /^\s*\[\s*relay\s*\]/.test(entry));
  if (header < 0) return `${toml}${toml === "" || toml.endsWith("\n") ? "" : "\n"}[relay]\n${line}\n`;
  const length = lines.slice(header + 1).findIndex((entry) => /^\s*\[/.test(entry));
  const end = length < 0 ? lines.length : header + 1 + length;
  const present = lines.findIndex(
    (entry, index) => index > header && index < end && /^\s*(?:url|"url"|'url')\s*=/.test(entry),
  );
  return lines.toSpliced(present < 0 ? header + 1 : present, present < 0 ? 0 : 1, line).join("\n");
}

const configurationFile = (directory: string) => join(directory, "runtime.toml");

function readConfiguration(directory: string): string {
  try {
    return readFileSync(configurationFile(directory), "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    return "";
  }
}

/**
 * The relay's address; null where there is none. Whoever stands there may do what the person may, and coworkers can write
 * every file: so a Runtime that works for the application takes the address from that alone, and only one that was started
 * in a terminal reads its configuration.
 */
export function relayUrl(
  directory: string,
  { MIVO_EMBEDDED_IN, MIVO_RELAY_URL = "" }: Readonly<Record<string, string | undefined>>,
): string | null {
  if (!MIVO_EMBEDDED_IN) return readRelayUrl(directory);
  return URL.canParse(MIVO_RELAY_URL) ? MIVO_RELAY_URL : null;
}

function readRelayUrl(directory: string): string | null {
  const table = readConfiguration(directory)
    .split(/^\s*\[\s*relay\s*\].*$/m)[1]
    ?.split(/^\s*\[/m)[0];
  const [, , url = ""] = /^\s*url\s*=\s*(["'])(.*?)\1/m.exec(table ?? "") ?? [];
  return URL.canParse(url) ? url : null;
}

/** Lets a Runtime without the application use a relay for development. */
export function writeDevRelay(directory: string, url: string): "ok" | "unsupported" {
  const file = configurationFile(directory);
  const toml = readConfiguration(directory);
  const changed = setRelayUrl(toml, url);
  if (changed === null) return "unsupported";
  if (changed === toml) return "ok";
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  replaceFileSync(file, changed, { mode: 0o600 });
  return "ok";
}
