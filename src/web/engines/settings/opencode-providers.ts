/*
 * Reads the list of OpenCode providers through the Runtime client and writes single keys back. A
 * read starts on mount, when the client changes and on reload, and its result lands in one state
 * object that holds the list and its stage together. Writing leaves that state alone, so a caller
 * has to reload to see a changed key.
 */
import {
  harnessAccountTools,
  type OpenCodeProvider,
} from "@mivo/shared/runtime/protocol/tools/harness-accounts";
import { useCallback, useEffect, useState } from "react";
import { useRuntimeClient } from "../../stores/current-runtime";
import { answerWhile, currentOwner } from "../../stores/owner-key";

export interface OpenCodeProviders {
  readonly providers: readonly OpenCodeProvider[];
  readonly state: "loading" | "loaded" | "failed";
  readonly reload: () => void;
  /** Sets a provider's key, or removes it; false where that failed. */
  readonly setKey: (provider: string, key: string | null) => Promise<boolean>;
}

/** The providers of OpenCode as the Runtime has set it up. */
export function useOpenCodeProviders(): OpenCodeProviders {
  const client = useRuntimeClient();
  const [list, setList] = useState<Pick<OpenCodeProviders, "providers" | "state">>({
    providers: [],
    state: "loading",
  });

  const read = useCallback(async () => {
    if (!client) return;
    const asked = client.call(harnessAccountTools.opencode_providers_list, {});
    // Without an answer neither branch below runs, and the list keeps the state it had.
    const answer = await answerWhile(currentOwner("screen"), asked);
    if (answer?.ok) setList({ providers: answer.data.providers, state: "loaded" });
    else if (answer) setList({ providers: [], state: "failed" });
  }, [client]);
  useEffect(() => void read(), [read]);

  return {
    ...list,
    reload: useCallback(() => {
      // The old providers stay listed while the new read runs; a read that fails then empties
      // them.
      setList(({ providers }) => ({ providers, state: "loading" }));
      void read();
    }, [read]),
    async setKey(provider, key) {
      if (!client) return false;
      const asked = client.call(harnessAccountTools.opencode_provider_set, { provider, key });
      return (await asked).ok;
    },
  };
}
