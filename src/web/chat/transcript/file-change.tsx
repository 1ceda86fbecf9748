import { readToolInputFields } from "@mivo/shared/tools/input";
import { commonEnds } from "@mivo/shared/values/common-ends";
import { isChatScratchFolder } from "../../coworkers/folder-label";
import type { I18n } from "../../i18n/use-i18n";
import { RawText } from "../../ui/disclosure";
import { type AskPreview, type DiffLine, describeFileEdit } from "../tools/ask";
import { toolInputPaths } from "../tools/facts";
import { AskPreviewBox } from "../wording/ask-preview";
import type { StepRecord } from "./model/model";

/** What a step changed in files, line by line; null where the AI app did not say. */
export function fileChange({ tool, input, result }: StepRecord): AskPreview | null {
  const edit = describeFileEdit(tool, readToolInputFields(input), input, "");
  const preview = edit.type === "count" ? null : edit.preview;
  switch (preview?.type) {
    case "diff":
      return { ...preview, lines: changedLines(preview.lines) };
    case "text":
      return { type: "diff", cut: preview.cut, lines: added(preview.text) };
    default:
      return reportedChange(result ?? "");
  }
}

const added = (text: string): readonly DiffLine[] =>
  text
    .replace(/\r?\n$/, "")
    .split(/\r?\n/)
    .map((line) => ({ sign: "+", text: line }));

const textOf = ({ text }: DiffLine) => text;

/** Without the lines that stand before and after the change in both versions. */
function changedLines(lines: readonly DiffLine[]): readonly DiffLine[] {
  const old = lines.filter(({ sign }) => sign === "-");
  const now = lines.filter(({ sign }) => sign === "+");
  const { start, end } = commonEnds(old.map(textOf), now.map(textOf));
  return [...old.slice(start, old.length - end), ...now.slice(start, now.length - end)];
}

/** The Runtime tells of a change in lines that begin with a sign. */
function reportedChange(result: string): AskPreview | null {
  const lines = result.split("\n").map((line) => /^([+-]) (.*)$/.exec(line));
  if (!lines.every((line) => line !== null)) return null;
  return {
    type: "diff",
    cut: false,
    lines: lines.map(([, sign, text = ""]) => ({ sign: sign === "-" ? "-" : "+", text })),
  };
}

const folderOf = (path: string): string => path.replace(/[\\/][^\\/]*$/, "");

/** The details of a step that changed files. */
export function FileChangeDetails({
  step,
  text,
}: {
  readonly step: StepRecord;
  readonly text: I18n["text"];
}) {
  const change = fileChange(step);
  // In a folder that was made for the chat, the file's name says all.
  const paths = toolInputPaths(step.tool, step.input).filter((path) => !isChatScratchFolder(folderOf(path)));
  const says = step.failed || !change ? step.result : null;
  return (
    <div className="flex min-w-0 flex-col gap-space-8">
      {paths.length > 0 && <RawText text={paths.join("\n")} />}
      {change && <AskPreviewBox preview={change} text={text} />}
      {says && <RawText text={says} />}
    </div>
  );
}
