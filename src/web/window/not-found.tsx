import { useI18n } from "../i18n/use-i18n";
import { EmptyState } from "../ui/empty-state";
import { CenteredBelowTitleBar } from "./chrome";

/** In place of what was removed, as one step back may lead there. */
export function PageNotFound() {
  const { text } = useI18n();
  return (
    <CenteredBelowTitleBar>
      <EmptyState pose="peeking" title={text("shell.screen.notFound")} />
    </CenteredBelowTitleBar>
  );
}
