import { installActivityPreview } from "../../activity/preview";
import { useOnboardingMilestones } from "../../first-run/milestones";
import { useNeedsYouHistories } from "../../needs-you/board";
import { installNeedsPreview } from "../../needs-you/preview-scenes";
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
