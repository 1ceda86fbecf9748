import { Banner } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";

export function BannerSlot({ banner }: { readonly banner: BannerSpec | null }) {
  if (!banner) return null;
  const { retryable: _, claudeFolderUpdate: _update, dialog, ...shown } = banner;
  return (
    <>
      <Banner {...shown} />
      {dialog}
    </>
  );
}
