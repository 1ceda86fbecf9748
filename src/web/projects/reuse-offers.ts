import {
  type SharedCoworker,
  sharedCoworkerTools,
} from "@mivo/shared/runtime/protocol/tools/shared-coworkers";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect, useRef, useState } from "react";
import { useStableCallback } from "../hooks/stable-callback";
import { useStore } from "../hooks/use-store";
import { currentRuntime } from "../stores/current-runtime";
import { onAppDataReset, onRecordGone } from "../stores/lifecycle";
import { type RecordRow, useCoworkers, useProjects } from "../stores/records";

// Coworkers that come with a project's folder. They are offered once after the person has added the project, and on its
// page until they have decided.

// New projects that wait for the offer

const reuseQueue = createExternalStore<readonly string[]>([]);
onAppDataReset(() => reuseQueue.set([]));
onRecordGone((table, id) => {
  if (table === "projects") dropReuseOffer(id);
});

export const queueReuseOffer = (projectId: string): void =>
  reuseQueue.set([...reuseQueue.getSnapshot(), projectId]);

export function dropReuseOffer(projectId: string): void {
  const queue = reuseQueue.getSnapshot();
  if (queue.includes(projectId)) reuseQueue.set(queue.filter((id) => id !== projectId));
}

/** The project that has waited longest. One whose record has not arrived yet holds up nobody. */
export function useOfferedProject(): RecordRow<"projects"> | undefined {
  const queue = useStore(reuseQueue);
  const projects = useProjects();
  for (const id of queue) {
    const project = projects.find((each) => each.id === id);
    if (project) return project;
  }
  return undefined;
}

// The Runtime's answers

type Failed = { readonly ok: false; readonly error: "unavailable" | "refused" | "failed" };
const UNAVAILABLE: Failed = { ok: false, error: "unavailable" };
const failed = ({ code }: { readonly code: string }): Failed => ({
  ok: false,
  error: code === "forbidden" || code === "path_not_found" ? "refused" : "failed",
});

export async function listSharedCoworkers(
  project_id: string,
): Promise<{ readonly ok: true; readonly coworkers: readonly SharedCoworker[] } | Failed> {
  const client = currentRuntime();
  if (!client) return UNAVAILABLE;
  const { shared_coworkers } = sharedCoworkerTools;
  const answer = await client.call(shared_coworkers, { project_id });
  return answer.ok ? { ok: true, coworkers: answer.data.coworkers } : failed(answer.error);
}

export async function reuseSharedCoworkers(
  project_id: string,
  coworker_ids: readonly string[],
): Promise<{ readonly ok: true; readonly coworkerIds: readonly string[] } | Failed> {
  const client = currentRuntime();
  if (!client) return UNAVAILABLE;
  const answer = await client.call(sharedCoworkerTools.reuse_shared_coworkers, {
    project_id,
    coworker_ids: [...coworker_ids],
  });
  return answer.ok ? { ok: true, coworkerIds: answer.data.coworker_ids } : failed(answer.error);
}

const NOBODY: readonly SharedCoworker[] = [];

/** Those that come with the project's folder, read again whenever the person's own coworkers change. */
export function useSharedCoworkers(projectId: string): readonly SharedCoworker[] {
  const coworkers = useCoworkers();
  const [found, setFound] = useState({ projectId, shared: NOBODY });
  // biome-ignore lint/correctness/useExhaustiveDependencies: whom the person has decides who is offered
  useEffect(() => {
    let isWanted = true;
    void listSharedCoworkers(projectId).then((answer) => {
      if (isWanted) setFound({ projectId, shared: answer.ok ? answer.coworkers : NOBODY });
    });
    return () => {
      isWanted = false;
    };
  }, [projectId, coworkers]);
  return found.projectId === projectId ? found.shared : NOBODY;
}

/** Adds them to the person's coworkers, as long as the answer is wanted. */
export async function reuseCoworkers(
  projectId: string,
  ids: readonly string[],
  isWanted: () => boolean,
): Promise<boolean | "cancelled"> {
  if (!isWanted()) return "cancelled";
  const { ok } = await reuseSharedCoworkers(projectId, ids);
  return isWanted() ? ok : "cancelled";
}

interface ReuseCoworkers {
  readonly failed: boolean;
  readonly pending: boolean;
  readonly start: (ids: readonly string[], onEnd: (ok: boolean) => void) => void;
  /** What comes of it is of no interest any more. */
  readonly cancel: () => void;
}

export function useReuseCoworkers(projectId: string): ReuseCoworkers {
  const [state, setState] = useState<"idle" | "pending" | "failed">("idle");
  const attempt = useRef<object | null>(null);
  const cancel = useStableCallback(() => {
    attempt.current = null;
  });
  useEffect(() => cancel, [cancel]);
  const start = useStableCallback(async (ids: readonly string[], onEnd: (ok: boolean) => void) => {
    if (attempt.current) return;
    const own = {};
    attempt.current = own;
    setState("pending");
    const result = await reuseCoworkers(projectId, ids, () => attempt.current === own);
    if (result === "cancelled") return;
    attempt.current = null;
    setState(result ? "idle" : "failed");
    onEnd(result);
  });
  return {
    failed: state === "failed",
    pending: state === "pending",
    cancel,
    start: useStableCallback((ids, onEnd) => void start(ids, onEnd)),
  };
}
