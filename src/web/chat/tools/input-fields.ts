import type { ToolInputFields, ToolInputValue } from "@mivo/shared/tools/input";

/** Whether an AI app sent words instead of a JSON object. */
export function isPlainText(input: string): boolean {
  return !input.trimStart().startsWith("{");
}

/** The first text that is not empty among the fields, asked for in this order. */
export function firstTextField(toolInput: ToolInputFields, ...names: readonly string[]): string | null {
  for (const name of names) {
    for (const [fieldName, value] of toolInput.fields) {
      if (fieldName === name && value.kind === "text" && value.text !== "") return value.text;
    }
  }
  return null;
}

/** Whether only the beginning of a field is known. */
export function cutAtField(toolInput: ToolInputFields, name: string): boolean {
  return toolInput.cut && toolInput.fields.at(-1)?.[0] === name;
}

export function valueText(value: ToolInputValue, separator: string): string {
  return value.kind === "list" ? (value.source ?? value.items.join(separator)) : value.text;
}

export type InputEntry = readonly [name: string, value: string];

/** All fields of an input that say something. */
export const inputEntries = ({ fields }: ToolInputFields): readonly InputEntry[] =>
  fields.map(([name, value]) => [name, valueText(value, ", ")] as const).filter(([, text]) => text !== "");
