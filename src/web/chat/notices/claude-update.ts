import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { installEngine } from "../../engines/actions/install";
import { claudeTooOldForLimits, FOLDER_LIMITS_NEED_UPDATE } from "../../engines/apps/folder-limits";
import { refreshHarnesses } from "../../engines/apps/harness-refresher";
import { useStore } from "../../hooks/use-store";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import { useHarnesses } from "../../stores/harnesses";
import type { BannerSpec } from "../../ui/banner-spec";

// A chat's folder limits hold only with a recent Claude Code, which the person can get from where they are told so.

type ClaudeUpdate = "idle" | "updating" | "updateNeeded" | "failed";
const claudeUpdate = createExternalStore<ClaudeUpdate>("idle");

/** False also where the person is left to install it from a page in the browser. */
async function installClaude(): Promise<boolean> {
  const { failed, opened } = await installEngine("claude");
  return !failed && !opened;
}

export async function updateClaudeForFolders(): Promise<void> {
  if (claudeUpdate.getSnapshot() === "updating") return;
  claudeUpdate.set("updating");
  try {
    if (!(await installClaude())) return claudeUpdate.set("failed");
    await refreshHarnesses(true, false, { check: "claude" });
    claudeUpdate.set("updateNeeded");
  } catch (error) {
    reportHandledError(error, { site: "chat.folder-limits.update" });
    claudeUpdate.set("failed");
  }
}

/** The program by its own name, as the banner's text has it. */
const CLAUDE = { engine: "Claude Code" };

/** Whether a command was refused because Claude Code is too old for the chat's folder limits. */
export const isClaudeUpdateRefusal = (error: RuntimeErrorData | string): boolean =>
  typeof error !== "string" && error.details?.reason === FOLDER_LIMITS_NEED_UPDATE.details?.reason;

export function claudeUpdateBanner(text: I18n["text"]): BannerSpec {
  return {
    tone: "error",
    title: text("errors.command.claude_update_required.title"),
    detail: text("errors.command.claude_update_required.body"),
    icon: "triangle-alert",
    retryable: false,
    claudeFolderUpdate: true,
    action: {
      label: text("composer.imageRecovery.update", CLAUDE),
      track: "composer.imageRecovery.update",
      variant: "primary",
      onClick: () => void updateClaudeForFolders(),
    },
  };
}

/** Tells such a banner how far the update is; null once Claude Code is recent enough. */
function claudeFolderUpdateBanner(
  text: I18n["text"],
  banner: BannerSpec | null,
  update: ClaudeUpdate,
): BannerSpec | null {
  if (!banner?.claudeFolderUpdate || !banner.action) return banner;
  const { action } = banner;
  if (update === "updating")
    return {
      tone: "neutral",
      title: text("composer.imageRecovery.updating", CLAUDE),
      icon: "clock",
      action: { ...action, busy: true },
    };
  if (!claudeTooOldForLimits()) return null;
  if (update === "idle") return banner;
  const again = { ...banner, action: { ...action, label: text("composer.imageRecovery.retry") } };
  return update === "failed"
    ? { ...again, detail: text("composer.imageRecovery.updateFailed", CLAUDE) }
    : again;
}

/** Keeps such a banner up to date while Claude Code is updated. */
export function useClaudeFolderUpdate(): (banner: BannerSpec | null) => BannerSpec | null {
  const { text } = useI18n();
  const update = useStore(claudeUpdate);
  // Which version there is stands in the list of AI apps.
  useHarnesses();
  return (banner) => claudeFolderUpdateBanner(text, banner, update);
}
