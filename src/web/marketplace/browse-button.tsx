import { useI18n } from "../i18n/use-i18n";
import { MARKETPLACE_HASH } from "../router/hashes";
import { navigate } from "../router/router";
import { Button } from "../ui/button";

/** Leads to what others published, from where the person looks for more of the kind. */
export function BrowseMarketplaceButton({
  variant = "secondary",
}: {
  readonly variant?: "secondary" | "ghost";
}) {
  const { text } = useI18n();
  return (
    <Button
      variant={variant}
      track="marketplace.browse"
      availableReadOnly
      onClick={() => navigate(MARKETPLACE_HASH)}
    >
      {text("marketplace.browse")}
    </Button>
  );
}
