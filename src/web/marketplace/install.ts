import type { ExactVersion, MarketplaceError } from "@mivo/shared/marketplace/contract";
import { ARCHIVE_BYTES } from "@mivo/shared/marketplace/contract";
import type { MarketplacePublisher } from "@mivo/shared/marketplace/export";
import {
  type MarketplaceInstallRecord,
  MarketplaceInstallRecordSchema,
  type MarketplaceInstallStatus,
  type MarketplaceSourceRecord,
  type MarketplaceSourceRef,
} from "@mivo/shared/marketplace/install";
import { type Coworker, CoworkerSchema } from "@mivo/shared/records/coworker";
import { type TrainedTask, TrainedTaskSchema } from "@mivo/shared/records/trained-task";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { marketplaceTools } from "@mivo/shared/runtime/protocol/tools/marketplace";
import { recordTools } from "@mivo/shared/runtime/protocol/tools/records";
import { withoutHidden } from "@mivo/shared/values/hidden-characters";
import { pause } from "@mivo/shared/values/pause";
import { sha256 } from "@mivo/shared/values/sha256";
import { base64OfBytes } from "./archive";
import type { MarketplaceCaller } from "./caller";

export const INSTALL_POLL_MS = 1000;
const CALL_TIMEOUT_MS = 30_000;

/** Where "Open my copy" leads. */
export interface InstallIntent {
  readonly coworker_id: string;
  /** The new task; null where a whole coworker was installed. */
  readonly task_id: string | null;
}

export type MarketplaceInstallOutcome =
  | { readonly state: "committed" | "already"; readonly intent: InstallIntent }
  /** The result is still open. */
  | { readonly state: "pending"; readonly unreachable?: true }
  | {
      readonly state:
        | "none"
        | "repair"
        | "conflict"
        | "target_missing"
        | "withdrawn"
        | "unauthorized"
        | "too_large"
        | "failed";
    };

export interface MarketplaceInstallRun {
  readonly tools: RuntimeCaller;
  readonly client: Pick<MarketplaceCaller, "version" | "download">;
  readonly item: ExactVersion;
  readonly account: MarketplacePublisher;
  /** The coworker who gets a trained task. */
  readonly target: string;
  readonly signal: AbortSignal;
  /** Whether the run may still act. */
  readonly active: () => boolean;
  /** The person asks anew: an earlier try that left nothing behind is no answer. */
  readonly fresh: boolean;
  /** Only asks how an earlier install ended. */
  readonly statusOnly: boolean;
}

const PENDING: MarketplaceInstallOutcome = { state: "pending" };

const isSkill = ({ version }: ExactVersion): boolean => version.metadata.kind === "skill";

/** The same for the same person, version and coworker, so that asking twice installs once. */
export async function installKey({
  account,
  item,
  target,
}: Pick<MarketplaceInstallRun, "account" | "item" | "target">): Promise<string> {
  const { organization_id, user_id } = account;
  const { listing, version } = item;
  const place = isSkill(item) ? target : null;
  const digest = await sha256(
    JSON.stringify([organization_id, user_id, listing.listing_id, version.version_id, place]),
  );
  return JSON.stringify([organization_id, user_id, digest]);
}

/** The training of a copy is done: its author saw to it. */
const TRAINING = '{"topic":"done"}\n';

/** All that a copy consists of. Fails where the listing holds what no record may. */
export async function buildInstallPlan(
  item: ExactVersion,
  { organization_id, user_id }: MarketplacePublisher,
  coworkerId: string,
  guardVersion: number,
): Promise<MarketplaceInstallRecord> {
  const { metadata, sha256: archiveDigest, version_id } = item.version;
  const { listing_id } = item.listing;
  const envelope = { version: 1, organization_id, user_id } as const;
  const operation_id = crypto.randomUUID();
  const folder = `coworkers/${coworkerId}`;
  const destination = isSkill(item) ? `${folder}/skills/${metadata.skill}` : folder;

  const create = (
    collection: "coworkers" | "trained_tasks" | "marketplace_sources",
    id: string,
    value: object,
  ) => ({
    collection,
    id,
    if_version: 0,
    value,
  });
  const task = (id: string, skill: string | null) => {
    const value = { ...envelope, coworker_id: coworkerId, project_id: null, skill, schedules: [] };
    return create("trained_tasks", id, TrainedTaskSchema.parse(value) satisfies TrainedTask);
  };
  const source: MarketplaceSourceRecord = {
    ...envelope,
    listing_id,
    version_id,
    sha256: archiveDigest,
    author: metadata.author,
    licence: metadata.licence,
    notices: metadata.notices,
    installed_at: new Date().toISOString(),
    operation_id,
    destination,
  };

  const taskId = isSkill(item) ? crypto.randomUUID() : null;
  const ownRecords = () => {
    const name = withoutHidden(metadata.title);
    const coworker = CoworkerSchema.parse({
      ...envelope,
      name,
      engine: null,
      model: null,
    }) satisfies Coworker;
    const reference: MarketplaceSourceRef = { ...envelope, source_id: coworkerId };
    return [
      create("coworkers", coworkerId, coworker),
      create("marketplace_sources", coworkerId, source),
      ...metadata.skills.flatMap((skill) => {
        const id = crypto.randomUUID();
        return [task(id, skill), create("marketplace_sources", id, reference)];
      }),
    ];
  };
  const training = {
    path: "training.json",
    bytes: TRAINING.length,
    sha256: await sha256(TRAINING),
    base64: btoa(TRAINING),
  };
  return MarketplaceInstallRecordSchema.parse({
    ...envelope,
    listing_id,
    version_id,
    coworker_id: coworkerId,
    task_id: taskId,
    plan: {
      action: "install",
      contract_version: 1,
      operation_id,
      destination,
      sha256: archiveDigest,
      ...(taskId === null
        ? { guards: [], records: ownRecords(), extra_files: [training] }
        : {
            guards: [{ collection: "coworkers", id: coworkerId, if_version: guardVersion }],
            records: [task(taskId, metadata.skill), create("marketplace_sources", taskId, source)],
            extra_files: [],
          }),
    },
  });
}

/** What the next step needs, or how the run ends. */
type Step<Value> =
  | { readonly value: Value; readonly end?: undefined }
  | { readonly end: MarketplaceInstallOutcome; readonly value?: undefined };

const endOf = (state: Exclude<MarketplaceInstallOutcome["state"], "committed" | "already">) => ({
  end: { state } as MarketplaceInstallOutcome,
});

const unanswered = ({ code }: RuntimeErrorData): MarketplaceInstallOutcome =>
  code === "runtime_unreachable" ? { state: "pending", unreachable: true } : PENDING;

const callOptions = ({ signal }: MarketplaceInstallRun) => ({ signal, timeout: CALL_TIMEOUT_MS });

const readStatus = (run: MarketplaceInstallRun, key: string) =>
  run.tools.call(marketplaceTools.marketplace_install.status, { contract_version: 1, key }, callOptions(run));

/** Waits until the install has ended, one way or another. */
async function pollStatus(
  run: MarketplaceInstallRun,
  key: string,
  first: MarketplaceInstallStatus,
): Promise<Step<MarketplaceInstallStatus>> {
  let status = first;
  while (status.state === "pending") {
    await pause(INSTALL_POLL_MS, run.signal);
    if (!run.active()) return { end: PENDING };
    const next = await readStatus(run, key);
    if (!run.active()) return { end: PENDING };
    if (!next.ok) return { end: unanswered(next.error) };
    status = next.data;
  }
  return { value: status };
}

function installedIntent(
  { item, target }: MarketplaceInstallRun,
  { records }: MarketplaceInstallStatus,
): InstallIntent | null {
  const lastOf = (name: string) => records.findLast(({ collection }) => collection === name)?.id ?? null;
  if (isSkill(item)) return { coworker_id: target, task_id: lastOf("trained_tasks") };
  const coworker_id = records.find(({ collection }) => collection === "coworkers")?.id;
  return coworker_id === undefined ? null : { coworker_id, task_id: null };
}

/** How an install ended; null where it left nothing behind, for a reason that trying anew may mend. */
function settle(
  run: MarketplaceInstallRun,
  status: MarketplaceInstallStatus,
  label: "committed" | "already",
): MarketplaceInstallOutcome | null {
  if (status.state === "repair_required") return { state: "repair" };
  if (status.state === "committed") {
    const intent = installedIntent(run, status);
    return intent ? { state: label, intent } : { state: "failed" };
  }
  return status.failure?.reason === "name_conflict" ? { state: "conflict" } : null;
}

/** The version that the coworker's record has now. */
async function readTarget(run: MarketplaceInstallRun): Promise<Step<number>> {
  const { account, tools, target } = run;
  const given = { collection: "coworkers", id: target } as const;
  const found = await tools.call(recordTools.records_get, given, callOptions(run));
  if (!run.active()) return { end: PENDING };
  if (!found.ok) return { end: unanswered(found.error) };
  const { value, version } = found.data;
  if (version === 0) return endOf("target_missing");
  const { data: coworker } = CoworkerSchema.safeParse(value);
  const isOwn = coworker?.user_id === account.user_id && coworker.organization_id === account.organization_id;
  return isOwn ? { value: version } : endOf("failed");
}

function installFailureState({ error }: MarketplaceError): MarketplaceInstallOutcome {
  if (error === "withdrawn" || error === "unauthorized") return { state: error };
  return error === "value_too_large" ? { state: "too_large" } : PENDING;
}

const FINAL_ERRORS: readonly MarketplaceError["error"][] = [
  "withdrawn",
  "unauthorized",
  "value_too_large",
  "cancelled",
];

async function fetchArchive(run: MarketplaceInstallRun): Promise<Step<Uint8Array>> {
  const { client, item, signal } = run;
  const { listing_id, version_id, sha256: digest } = item.version;
  const current = await client.version(listing_id, version_id, signal);
  if (!current.ok) return { end: installFailureState(current) };
  if (current.value.version.sha256 !== digest) return endOf("failed");
  if (!run.active()) return { end: PENDING };
  const download = await client.download(listing_id, version_id, signal);
  if (!run.active()) return { end: PENDING };
  if (download.ok) {
    const { bytes } = download.value;
    return bytes.length > ARCHIVE_BYTES ? endOf("too_large") : { value: bytes };
  }
  if (FINAL_ERRORS.includes(download.error)) return { end: installFailureState(download) };
  // It may have been withdrawn meanwhile.
  const again = await client.version(listing_id, version_id, signal);
  return { end: installFailureState(again.ok ? download : again) };
}

function refusedSubmit({ error }: Extract<RuntimeCallResult<never>, { readonly ok: false }>) {
  if (error.code === "value_too_large") return { state: "too_large" } as const;
  return error.details?.reason === "name_conflict" ? ({ state: "conflict" } as const) : unanswered(error);
}

/**
 * Adds a copy of a version, or finds out how that ended earlier. Whatever is refused is an outcome; fails only where
 * the listing holds what no record may.
 */
export async function runMarketplaceInstall(
  run: MarketplaceInstallRun,
  retried = false,
): Promise<MarketplaceInstallOutcome> {
  if (!run.active()) return PENDING;
  const key = await installKey(run);
  const known = await readStatus(run, key);
  if (!run.active()) return PENDING;
  if (!known.ok && known.error.code !== "path_not_found") return unanswered(known.error);
  if (!known.ok && run.statusOnly) return { state: "none" };
  /** Once more, when a record changed between being read and being written. */
  const mayRepeat = ({ failure }: MarketplaceInstallStatus) =>
    failure?.reason === "cas" && !retried && !run.statusOnly;
  const repeat = () => runMarketplaceInstall({ ...run, fresh: true }, true);
  if (known.ok) {
    const earlier = await pollStatus(run, key, known.data);
    if (earlier.end) return earlier.end;
    const outcome = settle(run, earlier.value, "already");
    if (outcome && !(run.fresh && outcome.state === "conflict")) return outcome;
    if (!run.fresh) return mayRepeat(earlier.value) ? repeat() : { state: "failed" };
  }

  const guard = isSkill(run.item) ? await readTarget(run) : { value: 0 };
  if (guard.end) return guard.end;
  const coworkerId = isSkill(run.item) ? run.target : crypto.randomUUID();
  const { plan } = await buildInstallPlan(run.item, run.account, coworkerId, guard.value);
  const archive = await fetchArchive(run);
  if (archive.end) return archive.end;
  const { action: _, ...submission } = plan;
  const submitted = await run.tools.call(
    marketplaceTools.marketplace_install.submit,
    { ...submission, key, archive_base64: base64OfBytes(archive.value) },
    callOptions(run),
  );
  if (!run.active()) return PENDING;
  if (!submitted.ok) return refusedSubmit(submitted);
  const ended = await pollStatus(run, key, submitted.data);
  if (ended.end) return ended.end;
  return settle(run, ended.value, "committed") ?? (mayRepeat(ended.value) ? repeat() : { state: "failed" });
}
