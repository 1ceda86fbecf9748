import { ATTACHMENT_MEDIA_TYPES } from "@mivo/shared/runtime/protocol/attachments";

const KNOWN: ReadonlySet<string> = new Set(Object.values(ATTACHMENT_MEDIA_TYPES));
const BY_EXTENSION: ReadonlyMap<string, string> = new Map(Object.entries(ATTACHMENT_MEDIA_TYPES));

/** What kind of file it is, where it is one of those that every Runtime takes; some systems do not say it. */
export function attachmentMediaType({ name, type }: Pick<File, "name" | "type">): string | null {
  if (KNOWN.has(type)) return type;
  return BY_EXTENSION.get(name.slice(name.lastIndexOf(".") + 1).toLowerCase()) ?? null;
}

export const isPicture = (file: Pick<File, "name" | "type">): boolean =>
  attachmentMediaType(file)?.startsWith("image/") ?? false;
