/*
 * Answers the page's requests to list, remove, add or replace a project's secrets. A request goes
 * on only if the project is among the account's records. Listing and removing are one call to the
 * Runtime; storing takes several steps, tied together by the intake that the first one returns,
 * and the value itself goes to the command-line tool while the Runtime's calls carry only names
 * and the intake. The steps signal trouble by throwing, and the channel's handler turns that into
 * a short reply.
 */
import { connectorRequests } from "@mivo/shared/bridge/requests/connectors";
import {
  type ProjectSecretsProtocol,
  type ProjectSecretsReply,
  type ProjectSecretsRequest,
  ProjectSecretsResultSchema,
  SecretIntakeResultSchema,
} from "@mivo/shared/connectors/credentials";
import type { OwnerRecordStore } from "@mivo/shared/records/owner-store";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import { connectorTools } from "@mivo/shared/runtime/protocol/tools/connectors";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import { reportMainError } from "../process/errors";
import type { ProcessRunner } from "../process/runner";

/**
 * For one run of the tool. A run that ends in another way than by exiting counts as a failed
 * write.
 */
const WRITE_TIMEOUT_MS = 30_000;

export interface ProjectSecretsDeps {
  /** The account's records. */
  readonly database: Pick<OwnerRecordStore, "get">;
  readonly tools: RuntimeCaller;
  /** The Runtime's command-line tool. */
  readonly command: string;
  readonly run: ProcessRunner;
  /** Keeps a value out of all reports from now on. */
  readonly rememberSecret: (value: string) => void;
  /** null where it cannot be read, which the person knows then. */
  readonly readClipboard: () => string | null;
}

type ChangeRequest = Exclude<ProjectSecretsRequest, { readonly action: "list" }>;

const refused: ProjectSecretsReply = { ok: false, error: "refused" };

export function registerProjectSecretsIpc(channels: HostChannels, deps: ProjectSecretsDeps): void {
  registerChannel(channels, connectorRequests.projectSecrets, {
    // The report says only that a request was invalid and quotes nothing from it.
    refuse(): ProjectSecretsReply {
      reportMainError(new Error("Invalid project secrets request"), { site: "main.project-secrets.request" });
      return { ok: false, error: "invalid" };
    },
    async handle(request): Promise<ProjectSecretsReply> {
      try {
        // Comes first, so that an unknown project leads to no call to the Runtime and no look at
        // the clipboard.
        if (!(await hasProject(deps, request.projectId))) return refused;
        // The await matters: without it a rejection would pass by the catch below, and the
        // original error would leave this handler.
        return await serve(deps, request);
      } catch (error) {
        // A refusal is an expected answer and not a fault, so it goes back without a report.
        if (toRuntimeError(error).code === "forbidden") return refused;
        // What went wrong may quote the value or its name: only the fact is reported.
        const report = new Error("Project secrets operation failed");
        reportMainError(report, { site: "main.project-secrets.operation" });
        return { ok: false, error: "failed" };
      }
    },
  });
}

/**
 * A read that fails counts as no project, so the request is refused. The records are compared by
 * table and id as well, as a successful read may come back empty.
 */
async function hasProject({ database }: ProjectSecretsDeps, projectId: string): Promise<boolean> {
  const read = await database.get("projects", projectId).catch(() => null);
  return read?.ok === true && read.records.some(({ table, id }) => table === "projects" && id === projectId);
}

function serve(deps: ProjectSecretsDeps, request: ProjectSecretsRequest): Promise<ProjectSecretsReply> {
  const project_id = request.projectId;
  switch (request.action) {
    case "list":
      return ask(deps, { action: "list", project_id });
    case "remove": {
      const { name, use } = request;
      return ask(deps, { action: "remove", project_id, name, use });
    }
    // Only "add" and "replace" are left here, and the action itself serves as the operation that
    // the Runtime prepares.
    default:
      return store(deps, request, request.action);
  }
}

/** The Runtime first gives a name for the value to come, then gets the value, then takes it into use. */
async function store(
  deps: ProjectSecretsDeps,
  { projectId: project_id, name, use }: ChangeRequest,
  operation: "add" | "replace",
): Promise<ProjectSecretsReply> {
  const prepared = await callRuntime(deps, { action: "prepare", project_id, operation, name, use });
  const { result } = SecretIntakeResultSchema.parse(prepared);
  // A name that the Runtime does not accept ends here, before the clipboard is touched.
  if (!result.ok) return result;
  const value = deps.readClipboard();
  // Null and empty differ: the first means that the clipboard could not be read, the second that
  // it held no text. Nothing is trimmed, so a single space counts as a value.
  if (value === null) return refused;
  if (value === "") return { ok: false, error: "empty" };
  // Has to happen before the value is handed on, since any later step may fail with an error that
  // quotes it.
  deps.rememberSecret(value);
  const { intake } = result;
  const isStored =
    use === "sign_in" ? await writePassword(deps, intake, value) : await writeSecret(deps, intake, value);
  // Only a password can end here, as writeSecret either returns true or throws. Without the
  // commit, the prepared intake is not taken into use.
  if (!isStored) return { ok: false, error: "keychain" };
  return ask(deps, { action: "commit", project_id, intake });
}

/**
 * The tool gets the value with a line end after it: "abc" arrives as "abc\r\n". The constant true
 * lets both ways of writing share one check in store.
 */
async function writeSecret(deps: ProjectSecretsDeps, intake: string, value: string): Promise<true> {
  await writeWithTool(deps, ["secret", "set", intake], `${value}\r\n`);
  return true;
}

/** False when the system's keychain does not take the password. */
async function writePassword(deps: ProjectSecretsDeps, intake: string, value: string): Promise<boolean> {
  // JSON escapes quotes and line breaks, so a password that contains them still arrives as one
  // whole message.
  const message = JSON.stringify({ action: "set", reference: intake, value });
  const answer = await writeWithTool(deps, ["__project-password"], message);
  // The comparison includes the line break. An unknown answer may repeat the password, so the
  // error does not quote it.
  if (answer !== "ok\n" && answer !== "keychain\n") throw new Error("Credential write failed");
  return answer === "ok\n";
}

/** Standard input is the only way by which a value leaves this process: others can read arguments. */
async function writeWithTool(
  { run, command }: ProjectSecretsDeps,
  args: readonly string[],
  stdin: string,
): Promise<string> {
  const result = await run(command, args, { stdin, timeoutMs: WRITE_TIMEOUT_MS });
  // The tool's output stays out of this error too, because a crashing tool may print what it was
  // given.
  if (result.status !== "exited" || result.code !== 0) throw new Error("Credential write failed");
  return result.stdout;
}

async function ask(deps: ProjectSecretsDeps, request: ProjectSecretsProtocol): Promise<ProjectSecretsReply> {
  // An answer of the wrong shape throws here and reaches the page as "failed".
  return ProjectSecretsResultSchema.parse(await callRuntime(deps, request)).result;
}

async function callRuntime(
  { tools }: ProjectSecretsDeps,
  project_secret: ProjectSecretsProtocol,
): Promise<unknown> {
  const { configure_project_secret } = connectorTools.runtime_admin;
  const result = await tools.call(configure_project_secret, { project_secret }, { deferRefusalReport: true });
  // The cause is thrown as it is, because the handler looks for the code "forbidden" in it.
  if (!result.ok) throw result.cause;
  return result.data;
}
