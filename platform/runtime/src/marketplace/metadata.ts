import type { ExportFile } from "@mivo/shared/marketplace/export";
import { type Metadata, skillNames } from "@mivo/shared/marketplace/items";
import { frontMatterField, splitFrontMatter } from "@mivo/shared/values/front-matter";
import type { Item } from "./items";

/** The beginning of a text, without half a character at its end. */
const clip = (text: string, bytes: number) =>
  new TextDecoder().decode(Buffer.from(text.normalize("NFC")).subarray(0, bytes), { stream: true });

/** What the publish dialog begins with: the words of the last publication, else what the files say. */
export function proposeMetadata(item: Item, files: readonly ExportFile[], last: Metadata | null): Metadata {
  const { kind, name, skill } = item;
  const own = {
    kind,
    skill,
    skills: kind === "coworker" ? skillNames(files.map(({ path }) => path)).slice(0, 63) : [],
  };
  // Each version has a name of its own.
  if (last) return { ...last, ...own, version_label: "" };
  const text = files.find(({ path }) => path === (kind === "skill" ? "SKILL.md" : "AGENTS.md"))?.text ?? "";
  const title = kind === "skill" ? /^# +(.+)$/m.exec(text)?.[1] : undefined;
  const description = frontMatterField(splitFrontMatter(text).head, "description") ?? "";
  return {
    ...own,
    title: clip(title ?? name, 200),
    description: clip(description, 4096),
    inputs: "",
    outputs: "",
    requirements: "",
    author: "",
    licence: "MIT",
    version_label: "1.0",
    notices: [],
  };
}
