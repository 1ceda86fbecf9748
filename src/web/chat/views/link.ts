import type { ViewMount } from "@mivo/shared/runtime/views";

const CONTROL = /\p{Cc}/u;

/** Whether a view is a table, or at least a document, which the page draws itself. */
export const isTableEntry = (entry: string): boolean => /\.csv$/i.test(entry);
export const isDocumentEntry = (entry: string): boolean => isTableEntry(entry) || /\.md$/i.test(entry);

/** The file in the coworker's folder that a link shows as a view; null for every other link. */
export function viewEntryFromLink(href: string): string | null {
  const written = href.split(/[?#]/, 1)[0] ?? "";
  if (/^[/.]*$/.test(written) || /^(?:[a-z][a-z\d+.-]*:|\/)/i.test(written)) return null;
  if (/%(?:2f|5c)/i.test(written) || href.includes("\\") || CONTROL.test(href)) return null;
  const path = decoded(written);
  if (path === null || /[%\\?#:]/.test(path) || CONTROL.test(path)) return null;

  const names: string[] = [];
  for (const name of path.split("/")) {
    if (name === "" || name === ".") continue;
    if (name !== "..") names.push(name);
    else if (names.pop() === undefined) return null;
  }
  const entry = names.join("/");
  const isView = isDocumentEntry(entry) || (written === href && entry.endsWith(".html"));
  return isView ? entry : null;
}

function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

/** Where the page finds a view; null unless it is served from this computer or over a safe connection. */
export function viewUrl({ capability, entry }: ViewMount, origin: string): string | null {
  if (!URL.canParse(origin)) return null;
  const { origin: own, protocol, hostname, username, password } = new URL(origin);
  const isSafe = protocol === "https:" || (protocol === "http:" && hostname === "127.0.0.1");
  if (own !== origin || username !== "" || password !== "" || !isSafe) return null;
  return `${origin}/views/${capability}/p/${entry.split("/").map(encodeURIComponent).join("/")}`;
}
