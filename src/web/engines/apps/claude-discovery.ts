import { reportHandledError } from "@mivo/shared/report/handled";
import { claudeHarnessVersion } from "@mivo/shared/runtime/protocol/app-api";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { onRuntimeChange } from "../../stores/current-runtime";
import { getHarnesses, getHarnessState, subscribeHarnesses, useHarnesses } from "../../stores/harnesses";
import { createKeyedStore, useKeyedStore } from "../../stores/keyed-store";
import { refreshHarnesses } from "./harness-refresher";

// On Windows, the limits on a chat's folders are written for the version of Claude that is installed, so they have
// to wait until the Runtime has found it.

const DISCOVERY_TIMEOUT_MS = 120_000;

export const CLAUDE_DISCOVERY_FAILED: RuntimeErrorData = {
  code: "harness_feature_unavailable",
  message: "Claude Code discovery could not prepare the folder limits",
  details: { reason: "claude_discovery_failed" },
};

interface DiscoveryWait {
  readonly found: Promise<boolean>;
  end(outcome: "settled" | "failed" | "disconnected"): void;
}

/** By the chat's session. */
const claudeDiscoveryStore = createKeyedStore<DiscoveryWait | "failed">();

// Another Runtime may find what this one did not.
onRuntimeChange(() => {
  for (const wait of claudeDiscoveryStore.getSnapshot().values())
    if (wait !== "failed") wait.end("disconnected");
  claudeDiscoveryStore.clear();
});

export const isClaudeDiscovered = (): boolean => claudeHarnessVersion(getHarnesses()) !== undefined;

/** Whether the Runtime has found out about Claude. `force` has it look anew. */
export function waitForClaudeDiscovery(key: string, force = false): Promise<boolean> {
  const known = claudeDiscoveryStore.get(key);
  if (known) return known === "failed" ? Promise.resolve(false) : known.found;

  let resolve: (found: boolean) => void = () => {};
  const found = new Promise<boolean>((settle) => {
    resolve = settle;
  });
  const wait: DiscoveryWait = {
    found,
    end(outcome) {
      if (claudeDiscoveryStore.get(key) !== wait) return;
      clearTimeout(timer);
      unsubscribe();
      claudeDiscoveryStore.set(key, outcome === "failed" ? "failed" : undefined);
      resolve(outcome === "settled");
    },
  };
  const check = () => {
    if (isClaudeDiscovered()) wait.end("settled");
    else if (getHarnessState().error) wait.end("failed");
  };
  const timer = setTimeout(() => wait.end("failed"), DISCOVERY_TIMEOUT_MS);
  const unsubscribe = subscribeHarnesses(check);
  claudeDiscoveryStore.set(key, wait);

  if (force)
    refreshHarnesses(true, false, { check: "claude" }).catch((error) => {
      reportHandledError(error, { site: "chat.folder-limits.discovery" });
      wait.end("failed");
    });
  else check();
  return found;
}

export const claudeDiscoveryFailed = (key: string): boolean => claudeDiscoveryStore.get(key) === "failed";

/** Looks for Claude again after a failure. */
export function retryClaudeDiscovery(key: string): void {
  if (!claudeDiscoveryFailed(key)) return;
  claudeDiscoveryStore.set(key, undefined);
  void waitForClaudeDiscovery(key, true);
}

export function useClaudeDiscovery(key: string): "failed" | "waiting" | null {
  const wait = useKeyedStore(claudeDiscoveryStore, key);
  const { harnesses } = useHarnesses();
  if (wait !== "failed") return wait ? "waiting" : null;
  return claudeHarnessVersion(harnesses) === undefined ? "failed" : null;
}
