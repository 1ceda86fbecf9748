import { useI18n } from "../../i18n/use-i18n";
import { Banner } from "../../ui/banner";

/** Says that the page shows what it kept, because the computer that Mivo runs on cannot be reached. */
export function LocalCopyBanner() {
  const { text } = useI18n();
  return <Banner tone="neutral" icon="clock" title={text("web.copy.title")} detail={text("web.copy.body")} />;
}
