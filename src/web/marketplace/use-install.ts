import type { ExactVersion } from "@mivo/shared/marketplace/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { useEffect, useRef, useState } from "react";
import { useStableCallback } from "../hooks/stable-callback";
import { useAccount } from "../stores/account";
import { hasCurrentAppApi, useCurrentAppApi } from "../stores/connection";
import { currentRuntime, useRuntimeClient } from "../stores/current-runtime";
import type { MarketplaceCaller } from "./caller";
import { type MarketplaceInstallOutcome, runMarketplaceInstall } from "./install";

interface InstallState {
  /** The coworker who gets a trained task. */
  readonly target: string;
  /** Null before the person did anything. */
  readonly outcome: MarketplaceInstallOutcome | null;
  readonly busy: boolean;
}

interface Running {
  readonly tools: RuntimeCaller;
  readonly stop: AbortController;
}

interface InstallOptions {
  readonly item: ExactVersion;
  readonly client: MarketplaceCaller;
  readonly onUnauthorized: () => void;
  /** There may be records that the page has not heard of. */
  readonly onInstalled: () => void;
}

const UNREACHABLE = { state: "pending", unreachable: true } as const;

/** Adds one version for the person, one try at a time, and finds the result again after the connection was lost. */
export function useMarketplaceInstall({ item, client, onUnauthorized, onInstalled }: InstallOptions) {
  const { account } = useAccount();
  const tools = useRuntimeClient();
  const isCurrent = useCurrentAppApi();
  const [state, setState] = useState<InstallState>({ target: "", outcome: null, busy: false });
  const running = useRef<Running | null>(null);
  const lookAgain = useRef(false);

  const run = useStableCallback(async (target: string, statusOnly: boolean) => {
    if (running.current || !account) return;
    const runtime = currentRuntime();
    if (!runtime) {
      lookAgain.current = true;
      setState({ target, outcome: UNREACHABLE, busy: false });
      return;
    }
    if (!hasCurrentAppApi()) {
      setState({ target, outcome: null, busy: false });
      return;
    }
    lookAgain.current = false;
    const stop = new AbortController();
    const own: Running = { tools: runtime, stop };
    running.current = own;
    const active = () => !stop.signal.aborted && currentRuntime() === runtime;
    // Whoever looks for an open result wants that one; whoever asks anew wants another try.
    const fresh = !statusOnly && state.outcome?.state !== "pending";
    setState({ target, outcome: null, busy: true });
    let outcome: MarketplaceInstallOutcome = { state: "pending" };
    try {
      const context = { tools: runtime, client, item, account, target, signal: stop.signal };
      outcome = await runMarketplaceInstall({ ...context, active, fresh, statusOnly });
    } catch (error) {
      reportHandledError(error, { site: "marketplace.install" });
    }
    if (running.current !== own) return;
    running.current = null;
    if (!active()) return;
    settle(target, outcome);
  });

  function settle(target: string, outcome: MarketplaceInstallOutcome) {
    if (outcome.state === "unauthorized") onUnauthorized();
    if (outcome.state === "pending" && outcome.unreachable) lookAgain.current = true;
    if (["committed", "already", "target_missing"].includes(outcome.state)) onInstalled();
    setState({
      target: outcome.state === "target_missing" ? "" : target,
      outcome: outcome.state === "none" ? null : outcome,
      busy: false,
    });
  }

  const followConnection = useStableCallback(() => {
    const cut = running.current;
    if (cut && cut.tools !== tools) {
      cut.stop.abort();
      running.current = null;
      lookAgain.current = true;
      setState({ target: state.target, outcome: UNREACHABLE, busy: false });
    }
    if (!lookAgain.current || !tools || !isCurrent) return;
    lookAgain.current = false;
    void run(state.target, true);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what a new connection changes.
  useEffect(followConnection, [tools, isCurrent, followConnection]);
  useEffect(() => () => running.current?.stop.abort(), []);

  return {
    ...state,
    connected: tools !== null,
    /** Installs for the coworker, by default the one of the last try. */
    run: (target = state.target) => void run(target, false),
  };
}
