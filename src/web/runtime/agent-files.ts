import type { MivoBridge } from "@mivo/shared/bridge/members";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { ToolOutput } from "@mivo/shared/runtime/protocol/tools/define";
import { type FilePlace, fileTools } from "@mivo/shared/runtime/protocol/tools/files";
import { z } from "zod";
import { bridgeOf } from "../device/bridge";
import { currentRuntime } from "../stores/current-runtime";
import { getChats, getProjects } from "../stores/records";

/** A file as the Runtime knows it: the place it belongs to, and the path in there. */
interface WorkspacePath {
  readonly workspace: FilePlace;
  readonly path: string;
}

const RELATIVE_COWORKER_FILE = /^coworkers[\\/]([^\\/]+)[\\/](.+)$/s;
const OWN_COWORKER_FOLDER = /[\\/]\.mivo[\\/]app[\\/]coworkers[\\/]([^\\/]+)[\\/]/;
const COWORKER_FOLDER = /[\\/]coworkers[\\/]([^\\/]+)[\\/]/;
const DRIVE = /^[a-z]:/i;

/** The path inside the folder, or null when the file lies elsewhere. */
function pathWithin(folder: string, path: string): string | null {
  const root = folder.replace(/[\\/]$/, "");
  const start = path.slice(0, root.length);
  const isSame = DRIVE.test(root) ? start.toLowerCase() === root.toLowerCase() : start === root;
  return isSame && /^[\\/]./s.test(path.slice(root.length)) ? path.slice(root.length + 1) : null;
}

/** Where the Runtime finds a file of a coworker, a project or a chat; null for any other. */
export function workspacePath(path: string): WorkspacePath | null {
  const coworker = (id: string, within: string): WorkspacePath => ({
    workspace: { kind: "coworker", id },
    path: within,
  });
  const [, relativeId, rest] = RELATIVE_COWORKER_FILE.exec(path) ?? [];
  if (relativeId && rest) return coworker(relativeId, rest);
  const ownId = OWN_COWORKER_FOLDER.exec(path)?.[1];
  if (ownId) return coworker(ownId, path);

  const folders = [
    ...getProjects().map(({ id, value }) => ({ kind: "project" as const, id, folder: value.folder })),
    ...getChats().flatMap(({ id, value }) =>
      value.folder && !value.archived ? [{ kind: "chat" as const, id, folder: value.folder }] : [],
    ),
  ].toSorted((a, b) => b.folder.length - a.folder.length);
  for (const { kind, id, folder } of folders) {
    const within = pathWithin(folder, path);
    if (within !== null) return { workspace: { kind, id }, path: within };
  }
  const id = COWORKER_FOLDER.exec(path)?.[1];
  return id ? coworker(id, path) : null;
}

/** The most that a page away from the files' computer gathers of one file. */
const MAX_AGENT_FILE_BYTES = 1_048_576;

type Cursor = ToolOutput<typeof fileTools.file_read>["next"];

const AgentFileReplySchema = z.discriminatedUnion("ok", [
  z.strictObject({ ok: z.literal(true), text: z.string() }),
  z.strictObject({
    ok: z.literal(false),
    error: z.enum(["refused", "not_found", "invalid", "failed", "runtime_unreachable"]),
    reported: z.boolean().optional(),
  }),
]);
type AgentFileReply = z.infer<typeof AgentFileReplySchema>;

const refusal = (error: Extract<AgentFileReply, { readonly ok: false }>["error"]): AgentFileReply => ({
  ok: false,
  error,
});

/** Reads a file through the Runtime, page by page; `capped` refuses one that is too large to carry far. */
export async function readRuntimeFile(
  runtime: RuntimeCaller | null,
  path: string,
  capped = false,
): Promise<AgentFileReply> {
  if (path === "") return refusal("invalid");
  if (!runtime) return refusal("runtime_unreachable");
  const file = workspacePath(path);
  if (!file) return refusal("refused");

  const texts: string[] = [];
  let bytes = 0;
  let cursor: Cursor = null;
  do {
    const page = await readPage(runtime, file, cursor);
    if (!page.ok) {
      switch (page.error.code) {
        case "path_not_found":
          return refusal("not_found");
        case "forbidden":
          return refusal("refused");
        case "runtime_unreachable":
          return refusal("runtime_unreachable");
        default:
          return refusal("failed");
      }
    }
    const { text, next } = page.data;
    // The file changed between two pages, or the pages would never end.
    if (cursor && next && (next.offset <= cursor.offset || next.revision !== cursor.revision))
      return refusal("failed");
    bytes += page.data.bytes;
    if (capped && bytes + (next ? 1 : 0) > MAX_AGENT_FILE_BYTES) return refusal("refused");
    texts.push(text);
    cursor = next;
  } while (cursor);
  return { ok: true, text: texts.join("") };
}

const readPage = (runtime: RuntimeCaller, file: WorkspacePath, cursor: Cursor) =>
  runtime.call(fileTools.file_read, { ...file, agent: cursor ?? {} });

/** A bridge to another computer may read files itself; the desktop's leaves that to the Runtime. */
type FileBridge = MivoBridge & { readonly readAgentFile?: (path: string) => Promise<unknown> };

/** The text of a file that a coworker may show. */
export async function readAgentFile(
  path: string,
  source?: MivoBridge | null,
): Promise<
  | AgentFileReply
  | {
      readonly ok: false;
      readonly error: "unavailable" | "bad_reply" | "ipc_failed";
      readonly reported?: true;
    }
> {
  const bridge: FileBridge | null = bridgeOf(source);
  if (!bridge) return { ok: false, error: "unavailable" };
  if (!bridge.readAgentFile)
    return readRuntimeFile(currentRuntime(), path, bridge.features.localHost !== true);
  try {
    const reply = AgentFileReplySchema.safeParse(await bridge.readAgentFile(path));
    if (reply.success) return reply.data;
    reportHandledError(reply.error, { site: "data.read-agent-file" });
    return { ok: false, error: "bad_reply", reported: true };
  } catch (error) {
    reportHandledError(error, { site: "data.read-agent-file" });
    return { ok: false, error: "ipc_failed", reported: true };
  }
}
