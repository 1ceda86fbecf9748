import { Banner } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";

export function BannerSlot({ banner }: { readonly banner: BannerSpec | null }) {
  if (!banner) return null;
  const { retryable: _, claudeFolderUpdate: _update, dialog, ...shown } = banner;
  return (
    // Right after a sign-in, say, a toast comes up while the banner says what to press next.
    <div data-toast-floor>
      <Banner {...shown} />
      {dialog}
    </div>
  );
}
