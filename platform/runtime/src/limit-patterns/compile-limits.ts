import { createHash, randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import { isEmptyPolicy } from "@mivo/shared/coworkers/own-files";
import type { HardLimit, LimitCompileState } from "@mivo/shared/records/hard-limit";
import { appScopeOfRecord } from "@mivo/shared/records/owner-scope";
import { ENGINE_IDS } from "@mivo/shared/records/product-fields";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { RuntimeContext } from "../context";
import { makeChatFolder, writeForCoworker } from "../folders/own-folders";
import { LIMITS } from "../limits/binding-limits";
import { Refusal } from "../refusal";
import { askOnce } from "../sessions/ask-once";
import { compilePrompt, readCompiled } from "./compile-prompt";

const AT_ONCE = 3;
/** The page takes an attempt that is older for given up. */
const ATTEMPT_MS = 200_000;

type Failure = Extract<LimitCompileState, { state: "failed" }>["code"];
class CompileFailure extends Error {
  readonly code: Failure;

  constructor(code: Failure, message: string) {
    super(message);
    this.code = code;
  }
}

function failedToStart(error: unknown): never {
  throw error instanceof Refusal ? new CompileFailure("start", error.message) : error;
}

/** Has the coworkers' own AI apps work out what limits mean, whenever one has no policy and nobody is at it. */
export function createLimitCompiler(context: RuntimeContext) {
  const { records, notices, now, log } = context;
  const waiting = new Set<string>();
  const running = new Map<string, { readonly key: string; readonly abort: AbortController }>();
  let stopListening = () => {};
  let isStopped = false;

  /** Looks at a limit that is new to this process or was written. */
  function consider(id: string): void {
    const value = records.read(LIMITS, id)?.value;
    const attempt = running.get(id);
    if (attempt) {
      // What is being worked out is not wanted any more; the end of the attempt leads back here.
      if (value?.compile?.key !== attempt.key) attempt.abort.abort();
    } else if (value?.policy === null && (!value.compile || value.compile.state === "working")) {
      // An attempt that this process knows nothing of died with the one before.
      waiting.add(id);
      beginNext();
    }
  }

  function beginNext(): void {
    for (const id of waiting) {
      if (running.size >= AT_ONCE) return;
      waiting.delete(id);
      const attempt = { key: randomUUID(), abort: new AbortController() };
      running.set(id, attempt);
      compile(id, attempt.key, AbortSignal.any([attempt.abort.signal, AbortSignal.timeout(ATTEMPT_MS)]))
        .catch((error: unknown) => {
          log("error", "A limit could not be worked out", { limit: id, error: String(error) });
        })
        .finally(() => {
          running.delete(id);
          if (!isStopped) consider(id);
          beginNext();
        });
    }
  }

  async function compile(id: string, key: string, signal: AbortSignal): Promise<void> {
    const { value: limit, version: revision } = records.read(LIMITS, id) ?? {};
    const owner = limit && ownerOf(limit);
    // Without any coworker there is nobody whom it could bind.
    if (!owner || revision === undefined) return;
    const { text, mode = "enforced" } = limit;
    const source = createHash("sha256")
      .update(JSON.stringify([text, mode]))
      .digest("hex");
    const attempt = { key, revision, source, owner, at: now() };

    /** Changes the record for as long as the attempt is the current one. */
    const note = (compile: LimitCompileState, more: Partial<HardLimit> = {}) =>
      records.change(LIMITS, id, (value) =>
        value.compile?.key === key ? { ...value, ...more, compile } : value,
      );

    records.write(LIMITS, id, { ...limit, compile: { ...attempt, state: "working" } });
    try {
      const { policy, standard } = await workOut(limit, owner, signal, (session_id) =>
        note({ ...attempt, session_id, state: "working" }),
      );
      const file = writeStandard(id, owner, text, standard);
      const adr_path = isEmptyPolicy(policy) ? file : null;
      note({ ...attempt, state: "done" }, { policy, adr_path, compile_rebuild_owner: null });
    } catch (error) {
      if (!(error instanceof CompileFailure)) throw error;
      log("warn", "A limit could not be worked out", { limit: id, code: error.code, error: error.message });
      note({ ...attempt, state: "failed", code: error.code });
    }
  }

  /** The coworker in whose name it is worked out, and in whose folder the result stands. */
  function ownerOf({
    compile_rebuild_owner,
    coworker_id,
    source_coworker_id,
    organization_id,
    user_id,
  }: HardLimit): string | null {
    const named = [compile_rebuild_owner, coworker_id, source_coworker_id].find(
      (id) => id && records.get("coworkers", id),
    );
    if (named) return named;
    const others = records.known("coworkers", { organization_id, user_id });
    return others.toSorted((one, other) => one.created_at - other.created_at)[0]?.id ?? null;
  }

  /** The coworker's own AI app does it, or any other while that one cannot work: chats wait for the limit. */
  async function workOut(
    limit: HardLimit,
    owner: string,
    signal: AbortSignal,
    started: (session: string) => void,
  ) {
    const { engine = null, model = null } = records.read("coworkers", owner)?.value ?? {};
    const scope = appScopeOfRecord(limit);
    let among = ENGINE_IDS.toSorted((one, other) => Number(other === engine) - Number(one === engine));
    for (;;) {
      const wish = { harness: null, among, mode: "auto", requires: [], scope } as const;
      const { harness } = await context.harnesses.route(wish).catch(failedToStart);
      try {
        return await ask(limit, { harness, model: harness === engine ? model : null }, signal, started);
      } catch (error) {
        among = among.filter((id) => id !== harness);
        const isAppsFault = error instanceof CompileFailure && error.code !== "answer";
        if (!isAppsFault || signal.aborted || among.length === 0) throw error;
      }
    }
  }

  /** Lets an AI app answer in a session of its own. */
  async function ask(
    limit: HardLimit,
    app: { readonly harness: string; readonly model: string | null },
    signal: AbortSignal,
    started: (session: string) => void,
  ) {
    // AI apps follow the instructions in their folder, and coworkers write those in their own.
    const scratch_chat_id = `ses_${newUuidV7(now())}`;
    const cwd = makeChatFolder(context.directory, scratch_chat_id);
    const question = {
      cwd,
      scratch_chat_id,
      ...app,
      app_scope: appScopeOfRecord(limit),
      prompt: compilePrompt(limit),
    };
    const { end, text } = await askOnce(context, question, signal, started)
      .catch(failedToStart)
      .finally(() => rm(cwd, { recursive: true, force: true }));
    if (end !== "done") throw new CompileFailure("turn_error", `The session ended as ${end}`);
    const compiled = readCompiled(text);
    if (!compiled) throw new CompileFailure("answer", "The answer holds no policy");
    return compiled;
  }

  /** The file beside the coworker's records that tells of the limit; gives its place in the Runtime folder. */
  function writeStandard(id: string, owner: string, text: string, standard: string | null): string {
    const name = `hard-limit-${id}.md`;
    const content = `# ${text}\n${standard ? `\n${standard}\n` : ""}`;
    try {
      writeForCoworker(context.directory, owner, "adrs", (folder) =>
        replaceFileSync(join(folder, name), content, { mode: 0o600 }),
      );
    } catch (error) {
      throw error instanceof Refusal ? new CompileFailure("answer", error.message) : error;
    }
    return `coworkers/${owner}/adrs/${name}`;
  }

  return {
    start(): void {
      for (const { id } of records.all(LIMITS)) consider(id);
      stopListening = notices.subscribe((notice) => {
        if (notice.type === "record" && notice.collection === LIMITS) consider(notice.id);
      });
    },
    stop(): void {
      isStopped = true;
      stopListening();
      waiting.clear();
      for (const { abort } of running.values()) abort.abort();
    },
  };
}
