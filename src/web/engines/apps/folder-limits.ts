import { claudeHarnessVersion } from "@mivo/shared/runtime/protocol/app-api";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { bridgeOf } from "../../device/bridge";
import { isWindowsPlatform } from "../../device/platform";
import { getHarnesses } from "../../stores/harnesses";

/** The first version of Claude that keeps to folder limits. */
const FIRST_WITH_LIMITS = [2, 1, 295];

/** Answers a chat whose limits an older Claude would not keep to. */
export const FOLDER_LIMITS_NEED_UPDATE: RuntimeErrorData = {
  code: "harness_feature_unavailable",
  message: `Claude Code ${FIRST_WITH_LIMITS.join(".")} or later is required for folder limits`,
  details: { reason: "claude_update_required" },
};

/** Whether folder limits are written on this computer. */
export const folderLimitsApply = (): boolean =>
  bridgeOf()?.features.hardLimits === true && isWindowsPlatform();

/** Whether Claude is known to be missing or older than folder limits need it. */
export function claudeTooOldForLimits(): boolean {
  const version = claudeHarnessVersion(getHarnesses());
  return version !== undefined && !isClaudeFolderLimitsVersion(version);
}

const VERSION = /^(\d+)\.(\d+)\.(\d+)(-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;

function isClaudeFolderLimitsVersion(version: string | null): boolean {
  const match = VERSION.exec(version ?? "");
  if (!match) return false;
  for (const [index, first] of FIRST_WITH_LIMITS.entries()) {
    const part = Number(match[index + 1]);
    if (part !== first) return part > first;
  }
  // A pre-release comes before its release.
  return match[4] === undefined;
}
