import { dirname } from "node:path";
import { createKeychain } from "@mivo/node/keychain";
import { createChoices } from "../account/choices";
import { createMachinePolicy } from "../account/machine-policy";
import { createOwnership } from "../account/ownership";
import { createAiAccounts } from "../ai-accounts/ai-accounts";
import { createMembership } from "../ai-accounts/membership";
import { createAttachments } from "../attachments/attachments";
import { createComputerUse } from "../computer-use/computer-use";
import { SCREEN_PATH } from "../computer-use/screen-server";
import { createConnectors } from "../connectors/connectors";
import type { RuntimeContext } from "../context";
import { createContinuations } from "../continuation/continuations";
import { createWorkFolders } from "../folders/work-folders";
import { createHarnesses } from "../harness/create-harnesses";
import { appEnvironment } from "../harness/environment";
import { createLearning } from "../learning/learning";
import { createBindingLimits } from "../limits/binding-limits";
import { fenceForLooks, lacksFence } from "../limits/limits-fence";
import { createMarketplace } from "../marketplace/marketplace";
import { createProposals } from "../proposals/proposals";
import { createRecords } from "../records/records";
import type { Tokens } from "../runtime/access";
import { errorText } from "../runtime/log";
import { createSchedules } from "../schedules/schedules";
import { createChatSearch } from "../search/chat-search";
import { createProjectSecrets } from "../secrets/project-secrets";
import { openSecrets } from "../secrets/secret-files";
import { createSecretValues } from "../secrets/secret-values";
import { createSessions } from "../sessions/create-sessions";
import { createLimitResumes } from "../usage-limits/limit-resumes";
import { GATE_PATH } from "./call-gate";

const CURRENT_APP_API = 137;

interface ContextParts
  extends Pick<RuntimeContext, "directory" | "database" | "notices" | "desktop" | "now" | "log"> {
  readonly environment: Readonly<Record<string, string | undefined>>;
  readonly tokens: Tokens;
  /** Where the daemon answers, once it does. */
  readonly origin: () => string;
}

/** Makes all parts of the daemon. None of them works before the daemon has started. */
export function createContext(parts: ContextParts): RuntimeContext {
  const { directory, database, notices, desktop, now, log, environment, tokens, origin } = parts;
  const records = createRecords(database, notices, log, now);
  const keychain = createKeychain(environment);
  void openSecrets(directory, keychain, {
    isDaemon: true,
    failed: (error) => log("error", "The secrets could not be opened", { error: errorText(error) }),
  });
  const ownership = createOwnership(database);
  const choices = createChoices(database, records, ownership);
  const base = {
    directory,
    database,
    records,
    ownership,
    choices,
    notices,
    now,
    log,
    workFolders: createWorkFolders(database, directory, choices),
    machinePolicy: createMachinePolicy(directory, database, records),
    projectSecrets: createProjectSecrets(
      { database, records, notices, now, log },
      createSecretValues(directory, keychain),
    ),
    connectors: createConnectors(
      {
        ...{ database, directory, records, ownership, notices, desktop, log, now },
        fenceForLooks: (writes): Promise<readonly string[]> => context.fenceForLooks(writes),
      },
      environment,
      origin,
      () => context.computerUse.turnedOn(),
    ),
    membership: createMembership(database, records),
    marketplace: createMarketplace({ directory, database, records, now, log }),
    attachments: createAttachments({ directory, database, now, log }),
    desktop,
    // Not named MIVO_..., because the application passes no such variable on.
    appApi: Number(environment.RUNTIME_APP_API) || CURRENT_APP_API,
    signInRetryMs: Number(environment.RUNTIME_SIGN_IN_RETRY_MS) || 60_000,
    limits: createBindingLimits({ records, notices }),
    ownFolder: environment.MIVO_EMBEDDED_IN ? dirname(directory) : directory,
    lacksFence: () => lacksFence(context),
    fenceForLooks: (writes?: string) => fenceForLooks(context, writes),
    environment: appEnvironment(environment),
    coworkerEndpoint(session: string) {
      const url = origin();
      return {
        url: `${url}/mcp`,
        token: tokens.forSession(session),
        screen: url + SCREEN_PATH,
        gate: url + GATE_PATH + tokens.forGate(session),
      };
    },
  };
  // Sessions and AI apps use each other and the rest of the context, but only once the daemon has started.
  const context = base as typeof base & {
    -readonly [Name in
      | "harnesses"
      | "sessions"
      | "computerUse"
      | "continuations"
      | "proposals"
      | "schedules"
      | "learning"
      | "limitResumes"
      | "chatSearch"
      | "aiAccounts"]: RuntimeContext[Name];
  };
  context.harnesses = createHarnesses(context, environment);
  context.sessions = createSessions(context);
  context.computerUse = createComputerUse(context);
  context.continuations = createContinuations(context);
  context.proposals = createProposals(context);
  context.schedules = createSchedules(context);
  context.learning = createLearning(context, Number(environment.RUNTIME_LEARNING_QUIET_MS) || undefined);
  context.chatSearch = createChatSearch(context);
  context.limitResumes = createLimitResumes(context);
  context.aiAccounts = createAiAccounts(context, context.membership, environment);
  return context;
}
