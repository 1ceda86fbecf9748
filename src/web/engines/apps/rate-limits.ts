import { engineQuotaReset } from "@mivo/shared/runtime/limit-resume";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { RateLimitedHarnessSchema } from "@mivo/shared/runtime/protocol/errors";
import {
  type Harness,
  type RoutingCandidate,
  RoutingCandidatesSchema,
} from "@mivo/shared/runtime/protocol/harness";
import type { I18n } from "../../i18n/use-i18n";
import { isSameDay } from "../../i18n/when";
import { aiAppName } from "./names";

// What a person is told when an AI app has no use left for now.

/** Usage limits that keep a coworker from working. */
export interface EngineLimit {
  /** The AI apps, the first one first in the texts. */
  readonly engines: readonly string[];
  /** Null: nobody knows. */
  readonly resetsAt: number | null;
}

/** AI apps that have no use left; the person can work again as soon as the first of them is back. */
function engineLimitNotice(
  limited: readonly { readonly id: string; readonly reported: number | null }[],
  harnesses: readonly Harness[],
): EngineLimit | null {
  if (limited.length === 0) return null;
  const resets = limited.map(({ id, reported }) => engineQuotaReset(id, harnesses, reported));
  const known = resets.filter((time) => time !== null);
  return { engines: limited.map(({ id }) => id), resetsAt: known.length > 0 ? Math.min(...known) : null };
}

export const singleEngineLimitNotice = (
  engine: string,
  reported: number | null,
  harnesses: readonly Harness[],
): EngineLimit => ({ engines: [engine], resetsAt: engineQuotaReset(engine, harnesses, reported) });

/** The limits that keep all of these apps from work; null while one of them can, or where something else does. */
export function limitNoticeFromHarnesses(
  harnesses: readonly Harness[],
  engines: readonly string[],
): EngineLimit | null {
  const asked = harnesses.filter(({ id, enabled }) => enabled && engines.includes(id));
  if (asked.some(({ routing_reason }) => routing_reason === "eligible")) return null;
  const limited = asked.filter(({ routing_reason }) => routing_reason === "rate_limited");
  return engineLimitNotice(
    limited.map(({ id }) => ({ id, reported: null })),
    harnesses,
  );
}

/** What the person wanted when the Runtime found no app for it. */
export type RefusedWork = "continuation" | "chatStart" | "firstRun";

const limitOf = ({ id, quota }: RoutingCandidate) => ({
  id,
  reported: quota?.used_percent === 100 ? quota.resets_at : null,
});

/** The limits behind a refusal, or null where it has other reasons too. `asked` is the one app that was wanted. */
export function rateLimitFromError(
  { code, details }: RuntimeErrorData,
  harnesses: readonly Harness[],
  work: RefusedWork,
  asked?: string | null,
): EngineLimit | null {
  if (code !== "no_harness_available") return null;
  const { data: named } = RateLimitedHarnessSchema.safeParse(details);
  if (named) return singleEngineLimitNotice(named.harness, named.resets_at ?? null, harnesses);
  const candidates = RoutingCandidatesSchema.safeParse(details).data?.candidates ?? [];
  const limited = candidates.filter(({ reason }) => reason === "rate_limited");
  const wanted = limited.filter(({ id }) => id === asked);
  if (wanted.length > 0) return engineLimitNotice(wanted.map(limitOf), harnesses);
  const isAboutMore = candidates.some(
    ({ eligible, reason }) =>
      eligible ||
      (work !== "continuation" && reason === "not_selected") ||
      (work === "chatStart" && reason === "missing_capability"),
  );
  return isAboutMore ? null : engineLimitNotice(limited.map(limitOf), harnesses);
}

export interface LimitMessage {
  readonly title: string;
  readonly detail: string;
}

export function rateLimitMessage(
  i18n: I18n,
  agent: string,
  { engines, resetsAt }: EngineLimit,
  kind: "start" | "continue",
): LimitMessage {
  const names = engines.map(aiAppName);
  const values = { agent, engine: names[0] ?? "", engines: i18n.formatList(names) };
  const several = engines.length > 1;
  const group = several ? "errors.engine.rateLimited.several" : "errors.engine.rateLimited";
  const body = i18n.text(kind === "start" ? `${group}.start.body` : `${group}.body`, values);
  const reset = rateLimitResetText(i18n, resetsAt, Date.now(), several);
  return { title: i18n.text(`${group}.title`, values), detail: reset ? `${body} ${reset}` : body };
}

/** The same as a notice away from any chat says it: the time, where it is known, or what to do else. */
export function rateLimitToast(i18n: I18n, agent: string, { engines, resetsAt }: EngineLimit) {
  const names = engines.map(aiAppName);
  const values = { agent, engine: names[0] ?? "", engines: i18n.formatList(names) };
  const group = names.length > 1 ? "errors.engine.rateLimited.several" : "errors.engine.rateLimited";
  const reset = resetMessage(i18n, resetsAt, Date.now(), names.length > 1);
  return {
    title: { key: `${group}.title`, values },
    detail: reset ?? { key: `${group}.start.body`, values },
    report: false,
  } as const;
}

/** "" where the time is unknown or past. */
export function rateLimitResetText(
  i18n: I18n,
  resetsAt: number | null,
  now: number,
  several = false,
): string {
  const message = resetMessage(i18n, resetsAt, now, several);
  return message ? i18n.text(message.key, message.values) : "";
}

function resetMessage(
  { formatTime, formatDate }: I18n,
  resetsAt: number | null,
  now: number,
  several: boolean,
) {
  if (resetsAt === null || resetsAt <= now) return null;
  const reset = new Date(resetsAt);
  const group = several ? "errors.engine.rateLimited.several" : "errors.engine.rateLimited";
  const values = { date: formatDate(reset), time: formatTime(reset) };
  return { key: `${group}.${isSameDay(reset, new Date(now)) ? "resetsAt" : "resetsOn"}`, values } as const;
}
