import { type ReactNode, type Ref, useMemo } from "react";
import { LocalPathBaseContext, LocalPathResolverContext } from "../../markdown/local-links";
import type { ViewReference } from "../reference";

interface DocumentBoxProps {
  readonly ref?: Ref<HTMLDivElement>;
  readonly reference: ViewReference;
  readonly children: ReactNode;
}

/** The place in which a document scrolls, and whose links lead to files beside it. */
export function DocumentBox({ ref, reference, children }: DocumentBoxProps) {
  const resolve = useMemo(() => (href: string) => viewHrefResolver(reference, href), [reference]);
  return (
    <div ref={ref} data-view-document className="h-full overflow-auto p-space-20">
      <LocalPathBaseContext value={reference.sessionId}>
        <LocalPathResolverContext value={resolve}>{children}</LocalPathResolverContext>
      </LocalPathBaseContext>
    </div>
  );
}

/** The path, from the coworker's folder, to which a link in the document leads; null where it is no such link. */
function viewHrefResolver({ entry }: ViewReference, href: string): string | null {
  if (/^(?:[a-z][a-z\d+.-]*:|[/#\\])/i.test(href)) return null;
  const folder = entry.slice(0, entry.lastIndexOf("/") + 1);
  return folder + href;
}
