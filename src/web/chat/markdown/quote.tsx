import type { ReactNode } from "react";

// What a person's own words share with markdown. A new chat shows them without the parser.

export const MARKDOWN_LINK_CLASS =
  "text-accent-text underline decoration-1 underline-offset-2 hover:decoration-2";

export function MarkdownQuote({ children }: { readonly children: ReactNode }) {
  return (
    <blockquote data-block dir="auto" className="border-strong border-s-2 ps-space-12 text-secondary">
      {children}
    </blockquote>
  );
}
