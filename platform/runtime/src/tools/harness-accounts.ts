import { harnessAccountTools } from "@mivo/shared/runtime/protocol/tools/harness-accounts";
import { usagePage } from "../ai-accounts/usage";
import { listProviders, setProviderKey } from "../harness/opencode-providers";
import { refuse } from "../refusal";
import { serveTools } from "./tool";

export const harnessAccountHandlers = serveTools(harnessAccountTools, {
  app_harness_account: {
    read: {
      description: "Under whose account an AI app works",
      run: ({ harness }, { context }) => context.aiAccounts.read(harness),
    },
    prepare: {
      description: "Get an AI app ready for a sign-in",
      run: ({ harness, operation_id }, { context }) => context.aiAccounts.prepare(harness, operation_id),
    },
    finish: {
      description: "Take over who has signed in to an AI app",
      run: ({ harness, operation_id }, { context }) => context.aiAccounts.finish(harness, operation_id),
    },
    cancel: {
      description: "Forget a sign-in that was prepared",
      run: ({ operation_id }, { context }) => context.aiAccounts.cancel(operation_id),
    },
  },
  app_harness_membership: {
    add: {
      description: "Add an AI app to an account",
      run: ({ app_scope, harness }, { context }) => context.aiAccounts.add(app_scope, harness),
    },
    remove: {
      description: "Remove an AI app from an account, and sign it out",
      run: ({ app_scope, harness }, { context }) => context.aiAccounts.remove(app_scope, harness),
    },
  },
  app_harness_usage: {
    description: "How much of a person's plan an AI app has used up",
    async run({ harness, cursor }, { context: { harnesses, now } }) {
      const [found] = await harnesses.list({ harness });
      if (!found) refuse("harness_not_found", "There is no such AI app", { harness });
      const told = { plan: harnesses.planUsage(harness), limitSeenAt: harnesses.limitSeenAt(harness) };
      return usagePage(found, told, now(), cursor);
    },
  },
  opencode_providers_list: {
    description: "The providers through which OpenCode can reach models",
    run: (_, { context: { directory } }) => ({ providers: listProviders(directory) }),
  },
  opencode_provider_set: {
    description: "Give OpenCode the key of a provider, or take it back",
    run({ provider, key }, { context: { directory, harnesses } }) {
      setProviderKey(directory, provider, key);
      harnesses.forget("opencode");
      return {};
    },
  },
});
