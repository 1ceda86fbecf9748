import { existsSync, lstatSync, realpathSync, renameSync } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { digestOf } from "@mivo/node/digest";
import { inFolderSync, LiesElsewhere, makeFolderBelow } from "@mivo/node/real-folder";
import {
  type MarketplaceInstallPlan,
  MarketplaceInstallPlanSchema,
  type MarketplaceInstallStatus,
  MarketplaceInstallStatusSchema,
} from "@mivo/shared/marketplace/install";
import { checkFiles, MANIFEST_FILE, PackageFault } from "@mivo/shared/marketplace/package";
import { SkillNameSchema } from "@mivo/shared/records/trained-task";
import type { TarFile } from "@mivo/shared/values/tar";
import type { RuntimeContext } from "../context";
import { coworkerFolder } from "../folders/own-folders";
import { Refusal } from "../refusal";
import { errorText } from "../runtime/log";
import { staysHere, unpackArchive } from "./files";

/**
 * Installs are kept under the key of whoever asked, so that asking twice installs once. The files are unpacked
 * beside their place first. Then one transaction writes the records and moves the folder, and what a crash leaves
 * half done is finished, or undone, when the Runtime starts again.
 */
export interface Installs {
  /** Null when nothing was installed under the key. */
  status(key: string): MarketplaceInstallStatus | null;
  submit(key: string, plan: MarketplaceInstallPlan, archive: Buffer): Promise<MarketplaceInstallStatus>;
  /** Waits for the installs that are running. */
  stop(): Promise<void>;
}

interface Row {
  readonly key: string;
  readonly operation_id: string;
  readonly plan_json: string;
  readonly archive: Buffer | null;
  /** How often the files were about to be moved to their place. */
  readonly attempt: number;
  readonly outcome_json: string | null;
}

const RUNNING: MarketplaceInstallStatus = { state: "pending", records: [], failure: null };
const undone = (reason: string): MarketplaceInstallStatus => ({
  state: "rolled_back",
  records: [],
  failure: { reason },
});
const needsRepair = (reason: string): MarketplaceInstallStatus => ({
  state: "repair_required",
  records: [],
  failure: { reason },
});

export function createInstalls({
  directory,
  database,
  records,
  now,
  log,
}: Pick<RuntimeContext, "directory" | "database" | "records" | "now" | "log">): Installs {
  const select = database.prepare<[string], Row>("SELECT * FROM marketplace_installs WHERE key = ?");
  const selectRunning = database
    .prepare<[], string>("SELECT key FROM marketplace_installs WHERE state = 'pending' ORDER BY created_at")
    .pluck();
  const insert = database.prepare(
    `INSERT OR REPLACE INTO marketplace_installs (key, operation_id, caller, plan_json, archive, state, created_at, updated_at)
     VALUES (?, ?, 'local', ?, ?, 'pending', ?, ?)`,
  );
  const countAttempt = database.prepare(
    "UPDATE marketplace_installs SET attempt = attempt + 1, updated_at = ? WHERE key = ?",
  );
  const settleRow = database.prepare(
    "UPDATE marketplace_installs SET state = 'settled', archive = NULL, outcome_json = ?, updated_at = ? WHERE key = ?",
  );
  const settle = (key: string, outcome: MarketplaceInstallStatus) => {
    settleRow.run(JSON.stringify(outcome), now(), key);
    return outcome;
  };

  /** Writes the records and moves the files, or does neither. */
  function commit(key: string, plan: MarketplaceInstallPlan, staging: string, destination: string) {
    const inPlace = (move: (place: string) => void) =>
      inFolderSync(dirname(destination), (folder) => move(join(folder, basename(destination))));
    const outcome: MarketplaceInstallStatus = {
      state: "committed",
      records: plan.records.map(({ collection, id }) => ({ collection, id })),
      failure: null,
    };
    const guards = [...plan.guards, ...plan.records];
    try {
      database
        .transaction(() => {
          for (const [index, { collection, id, if_version, value }] of plan.records.entries())
            records.put(collection, id, value, { if_version, ...(index === 0 ? { guards } : {}) });
          settle(key, outcome);
          if (existsSync(staging)) inPlace((place) => renameSync(staging, place));
        })
        .immediate();
      return outcome;
    } catch (error) {
      if (!existsSync(staging)) {
        try {
          inPlace((place) => renameSync(place, staging));
        } catch {
          return settle(key, needsRepair("files_left"));
        }
      }
      throw error;
    }
  }

  const stagingOf = ({ operation_id }: Row) => join(directory, "installs", operation_id);

  async function install(row: Row): Promise<MarketplaceInstallStatus> {
    const { key, plan_json, archive, attempt } = row;
    const plan = MarketplaceInstallPlanSchema.parse(JSON.parse(plan_json));
    const root = realpathSync(directory);
    const destination = findDestination(root, plan.destination);
    const staging = stagingOf(row);
    const files = await filesOf(plan, archive ?? Buffer.alloc(0));
    const wasMoved = attempt > 0 && !existsSync(staging) && existsSync(destination);
    if (wasMoved) {
      // The person may have worked on them since, or another program.
      if (!(await holdsExactly(destination, files))) return settle(key, needsRepair("files_changed"));
    } else {
      await rm(staging, { recursive: true, force: true });
      await writeFiles(staging, files);
      if (lstatSync(destination, { throwIfNoEntry: false })) throw new InstallFault("name_conflict");
      makeFolderBelow(root, relative(root, dirname(destination)));
      countAttempt.run(now(), key);
    }
    return commit(key, plan, staging, destination);
  }

  async function run(key: string): Promise<MarketplaceInstallStatus> {
    const row = select.get(key);
    if (!row) throw new Error("There is no such install");
    try {
      return await install(row);
    } catch (error) {
      const reason = reasonOf(error);
      if (reason === "failed") log("error", "An install failed", { error: errorText(error) });
      await rm(stagingOf(row), { recursive: true, force: true });
      return settle(key, undone(reason));
    }
  }

  const running = new Map<string, Promise<MarketplaceInstallStatus>>();
  /** Never rejects: an install whose end could not be written down is still to be finished. */
  function start(key: string): Promise<MarketplaceInstallStatus> {
    const known = running.get(key);
    if (known) return known;
    const work = run(key)
      .catch((error: unknown) => {
        log("error", "An install was not finished", { error: errorText(error) });
        return RUNNING;
      })
      .finally(() => running.delete(key));
    running.set(key, work);
    return work;
  }
  selectRunning.all().forEach(start);

  function status(key: string): MarketplaceInstallStatus | null {
    const row = select.get(key);
    if (!row) return null;
    if (row.outcome_json === null) {
      void start(key);
      return RUNNING;
    }
    const outcome = MarketplaceInstallStatusSchema.parse(JSON.parse(row.outcome_json));
    // Whoever removed their copy can add another.
    const [copy] = outcome.records;
    return copy && !records.get(copy.collection, copy.id) ? null : outcome;
  }

  return {
    status,
    async submit(key, plan, archive) {
      const known = status(key);
      // Only an install that left nothing behind can be tried anew, by a plan of its own.
      const isAnswer = known?.state !== "rolled_back" || select.get(key)?.operation_id === plan.operation_id;
      if (known && isAnswer) return known;
      insert.run(key, plan.operation_id, JSON.stringify(plan), archive, now(), now());
      return start(key);
    },
    async stop() {
      await Promise.all(running.values());
    },
  };
}

/** Why an install is undone, in the word that the page acts on. */
class InstallFault extends Error {}

function reasonOf(error: unknown): string {
  if (error instanceof InstallFault) return error.message;
  if (error instanceof PackageFault) return error.reason;
  // A link in a coworker's folder could lead anywhere.
  if (error instanceof LiesElsewhere) return "invalid_destination";
  if (error instanceof Refusal) return error.code === "record_version_conflict" ? "cas" : error.code;
  return "failed";
}

/** A coworker's folder, or that of one of its skills; nothing else can be installed to. */
function findDestination(directory: string, destination: string): string {
  const [, id = "", skill] = /^coworkers\/([^/]+)(?:\/skills\/([^/]+))?$/.exec(destination) ?? [];
  if (id === "" || (skill !== undefined && !SkillNameSchema.safeParse(skill).success))
    throw new InstallFault("invalid_destination");
  const coworker = coworkerFolder(directory, id);
  return skill === undefined ? coworker : join(coworker, "skills", skill);
}

async function filesOf(plan: MarketplaceInstallPlan, archive: Buffer): Promise<readonly TarFile[]> {
  const packed = await unpackArchive(archive, plan.sha256);
  const kind = plan.destination.includes("/skills/") ? "skill" : "coworker";
  // Settings would start programs, and memories speak, without anybody having asked for them.
  const foreign = packed.find(({ path }) => staysHere(path, kind));
  if (foreign) throw new PackageFault("package_content", "The package holds private files", foreign.path);
  const extra = plan.extra_files.map(({ path, bytes, sha256, base64 }) => {
    const content = Buffer.from(base64, "base64");
    if (content.length !== bytes || digestOf(content) !== sha256)
      throw new PackageFault("package_content", "A file has another digest", path);
    return { path, content };
  });
  const files = [...packed, ...extra];
  checkFiles(files.filter(({ path }) => path !== MANIFEST_FILE));
  return files;
}

async function writeFiles(folder: string, files: readonly TarFile[]): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const { path, content } of files) {
    const file = join(folder, path);
    try {
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      await writeFile(file, content, { flag: "wx", mode: 0o600, flush: true });
    } catch (error) {
      // Two names may be one on this computer's disk.
      if (!["EEXIST", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
      throw new PackageFault("package_content", "Two files have one name", path);
    }
  }
}

async function holdsExactly(folder: string, files: readonly TarFile[]): Promise<boolean> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  if (entries.filter((entry) => !entry.isDirectory()).length !== files.length) return false;
  for (const { path, content } of files) {
    const found = await readFile(join(folder, path)).catch(() => null);
    if (!found?.equals(content)) return false;
  }
  return true;
}
