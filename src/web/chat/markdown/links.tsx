import { type ContextType, createContext, type MouseEvent, type ReactNode, useContext } from "react";
import { scrollIntoViewNearest } from "../../ui/scroll";
import { isLocalHref } from "./content";
import { LocalPathLink, openChatLink, SandboxLinkButton, useLocalLinkMode } from "./local-links";
import type { MarkupElement } from "./markup";
import { MARKDOWN_LINK_CLASS } from "./quote";

/** For a text of someone whom the person does not know: its links lead to the web alone, never into this computer. */
export const StrangersTextContext = createContext(false);

interface MarkdownLinkProps {
  readonly node: MarkupElement;
  readonly href: string | undefined;
  readonly children: ReactNode;
}

export function MarkdownLink({ node, href, children }: MarkdownLinkProps) {
  const { desktop, desktopOnly, sandbox } = useLocalLinkMode(href, node);
  const isStrangers = useContext(StrangersTextContext);
  const drawNote = useContext(DrawNoteContext);
  if (isStrangers && !/^https?:/i.test(href ?? "")) return children;
  if (sandbox) return <SandboxLinkButton className={MARKDOWN_LINK_CLASS}>{children}</SandboxLinkButton>;
  if (!href || desktopOnly) return children;
  if (href.startsWith("#")) {
    const { id, "aria-label": label, "aria-describedby": describedBy } = node.properties;
    return (
      <a
        href={href}
        id={id}
        aria-label={label}
        aria-describedby={describedBy}
        className={MARKDOWN_LINK_CLASS}
        onClick={(event) => {
          event.preventDefault();
          if (!openChatLink(href)) scrollToAnchor(event, href, drawNote);
        }}
      >
        {children}
      </a>
    );
  }
  if (desktop && isLocalHref(href))
    return (
      <LocalPathLink href={href} className={MARKDOWN_LINK_CLASS}>
        {children}
      </LocalPathLink>
    );
  return (
    <a href={href} title={href} target="_blank" rel="noopener noreferrer" className={MARKDOWN_LINK_CLASS}>
      {children}
    </a>
  );
}

/** A long text is drawn in pieces: this one draws the piece in which a footnote is, or is first referred to. */
export const DrawNoteContext = createContext<((note: string) => void) | null>(null);

/** Shows the element that a link within a text names, and stays on the screen. */
function scrollToAnchor(
  { currentTarget }: MouseEvent,
  href: string,
  drawNote: ContextType<typeof DrawNoteContext>,
): void {
  let target = document.getElementById(href.slice(1));
  // Each piece of a text has ids of its own, which end alike.
  const [note] = /fn(?:ref)?-\d+$/.exec(href) ?? [];
  if (!target && note !== undefined) {
    drawNote?.(note);
    target = currentTarget.closest("[data-pieces]")?.querySelector<HTMLElement>(`[id$="-${note}"]`) ?? null;
  }
  scrollIntoViewNearest(target);
}

/** Pictures are never fetched: whoever serves one would learn who reads the text. */
export function MarkdownImageLink({ node }: { readonly node: MarkupElement }) {
  const { src, alt } = node.properties;
  return (
    <MarkdownLink node={node} href={src}>
      {alt || src}
    </MarkdownLink>
  );
}
