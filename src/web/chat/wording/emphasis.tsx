import type { MessageArguments } from "@mivo/shared/i18n/message-format";
import type { ReactNode } from "react";

// A sentence shows the things that it names in bold, wherever a language puts them. So the sentence is formatted
// with a marker in their place, which is then drawn as the bold name. Markers are made of characters that no
// alphabet uses.

export function emphasisMarker(index: number): string {
  return `\uE000${index}\uE001`;
}

/** Values that hold no markers, so that a file's name cannot put the emphasis elsewhere. */
export function withoutMarkers(values: MessageArguments): MessageArguments {
  const clean = (value: string | number) =>
    typeof value === "string" ? value.replace(/[\uE000\uE001]/g, "") : value;
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, clean(value)]));
}

/** Draws a text with each marker replaced by its target in bold. */
export function renderEmphasized(text: string, targets: readonly string[]): ReactNode {
  // A split by a pattern with a group gives the texts and, between them, what the group caught.
  const parts = text.split(/\uE000(\d+)\uE001/);
  return (
    <span className="wrap-anywhere font-normal">
      {parts.map((part, index) =>
        index % 2 === 0 ? (
          part
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one sentence have no other name
          <strong key={index} data-private="true" className="font-semibold">
            {targets[Number(part)]}
          </strong>
        ),
      )}
    </span>
  );
}
