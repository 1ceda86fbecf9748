import { installActivityPreview } from "../../activity/preview";
import { useNeedsYouHistories } from "../../chat/open/needs-you/board";
import { installNeedsPreview } from "../../chat/open/needs-you/preview";
import { useOnboardingMilestones } from "../../first-run/milestones";
import { useDesktopNotifications, usePhoneNoticeLocale } from "./notifications";
import { useWindowTitleAndBadge } from "./title-badge";

installNeedsPreview();
installActivityPreview(window);

/** Sees to it that the person learns what waits for them, wherever they are. */
export function NeedsYouBackground() {
  useNeedsYouHistories();
  useDesktopNotifications();
  useWindowTitleAndBadge();
  usePhoneNoticeLocale();
  useOnboardingMilestones();
  return null;
}
