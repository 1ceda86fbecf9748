import { COPILOT_MCP_POLICY_BLOCKED } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { I18n } from "../../i18n/use-i18n";
import { navigate } from "../../router/router";
import type { BannerSpec } from "../../ui/banner-spec";

/** Says so where that is what refused a command. */
export const policyRefusalBanner = (
  text: I18n["text"],
  error: RuntimeErrorData | string,
  onChoose?: () => void,
): BannerSpec | null =>
  typeof error !== "string" && error.details?.reason === COPILOT_MCP_POLICY_BLOCKED
    ? copilotPolicyBanner(text, onChoose)
    : null;

/** The person's organisation keeps GitHub Copilot from working with Mivo. */
export function copilotPolicyBanner(
  text: I18n["text"],
  onChoose: () => void = () => navigate("#/settings/engines"),
): BannerSpec {
  return {
    tone: "error",
    title: text("engines.detail.copilotPolicy"),
    icon: "triangle-alert",
    retryable: false,
    action: {
      label: text("chat.rateLimit.chooseApp"),
      track: "chat.rateLimit.chooseApp",
      variant: "primary",
      onClick: onChoose,
    },
  };
}
