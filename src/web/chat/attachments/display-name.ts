import type { Attachment } from "@mivo/shared/records/attachment";

/** The last part of a path; a web address as it is. */
export function attachmentDisplayName({ kind, target }: Pick<Attachment, "kind" | "target">): string {
  if (kind === "link") return target;
  const path = target.replace(/[/\\]+$/, "");
  return path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1) || target;
}
