import { isContentField, isStructuredChatContext } from "@mivo/shared/redaction/content-fields";
import { CREDENTIAL_NAME, isMeasure } from "@mivo/shared/redaction/credential-names";
import {
  isCredentialEnvironmentValue,
  isEnvironmentSelector,
  redactRememberedSentrySecrets,
  rememberSentrySecret,
  scrubCredentialFlags,
  scrubEnvironmentAssignments,
  scrubEnvironmentContainer,
  scrubRelativeUrlQueries,
} from "@mivo/shared/redaction/credential-policy";
import { redactUserFolders } from "@mivo/shared/redaction/personal-text";
import { redactText } from "@mivo/shared/redaction/report-redact";
import { isSecretBehind } from "@mivo/shared/redaction/secret-looks";
import { INLINE_CREDENTIAL_HEADER, scrubSerializedHeaders } from "@mivo/shared/redaction/serialized-headers";
import { matchEnd, quotedEnd, replaceValues } from "@mivo/shared/redaction/value-end";
import { PageTransitionSchema, VadCaptureSchema } from "@mivo/shared/report/contract";
import type { Breadcrumb, Client, Event } from "@sentry/core";
import { normalizeInstallStderr } from "../../updates/stderr-tail";
import {
  proxyPublishTimeoutDetail,
  proxyResolveTimeoutDetail,
  startTimeTimeoutDetail,
} from "../report-details";
import { mergeResourcePressure, pickResourceMetrics, RESOURCE_METRICS } from "../resources";

// What every event, breadcrumb and attachment passes on its way to the crash-report service, more than once.

const SECRET = "‹secret›";
const PRIVATE = "‹private›";

/** The caller's own redaction of a text, which knows the home directory. */
export type TextScrub = (text: string) => string;
/** The same, for a person whose own e-mail address stays readable. */
export type ContactScrub = (text: string, ownEmail?: string | null) => string;

/** Characters that one secret may have: what is cut to size is scrubbed that far beyond the cut. */
export const LONGEST_SECRET = 4000;

/** The scrubbed beginning of a text that may be very long. */
export const scrubbedStart = (text: string, length: number, scrub: TextScrub): string =>
  scrub(text.slice(0, length + LONGEST_SECRET)).slice(0, length);

// Addresses

const KEPT_SCHEMES = ["http:", "https:", "file:", "app:", "mivo:"];
const RELATIVE = /^(?!\/\/)[^\s"'<>:?#]*(?:\?[^\s"'<>#]*)?(?:#\S*)?$/;

/** An address as far as it tells where something happened: no query values, no user, no fragment. */
export function scrubReportUrl(address: string, scrub: TextScrub): string {
  if (RELATIVE.test(address)) return scrub(scrubRelativeUrlQueries(address.replace(/#.*$/s, ""), SECRET));
  if (!URL.canParse(address)) return PRIVATE;
  const { protocol, host, pathname, search, searchParams } = new URL(address);
  if (!KEPT_SCHEMES.includes(protocol)) return PRIVATE;
  const path = scrub(decoded(pathname));
  const query = [...searchParams.keys()]
    .map((key) => `${encodeURIComponent(scrub(key))}=${SECRET}`)
    .join("&");
  return `${protocol}//${scrub(host)}${path.startsWith("/") ? "" : "/"}${path}${search === "" ? "" : `?${query}`}`;
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    // A stray per cent sign belongs to a name.
    return path;
  }
}

// Texts

const URLS = /(?:https?|file|app|mivo):\/\/[^\s"'<>]+?(?=\\[nrt]|[\s"'<>]|$)/gi;
/** Characters of addresses and their results that are remembered for one text. */
const URL_MEMORY = 16_384;

const LABELLED = new RegExp(
  `(^|[\\s{"',([]|\\\\[nrt])([\\w-]*${CREDENTIAL_NAME})([ \\t]*[:=]+>?[ \\t]*)`,
  "gim",
);
/** What stands without quotes may have blanks in it, and ends where the text around it goes on. */
const BARE_VALUE = /(?:\[redacted[^\]\n]*\])?[^\r\n,;}\]"'\\]*(?:\\+(?![\\"'nrt])[^\r\n,;}\]"'\\]*)*/y;
const MARKS = /\[redacted[^\]\n]*\]|‹secret[^›\n]*›/g;

export function scrubReportText(text: string, scrub: TextScrub, ownEmail?: string | null): string {
  // What is known by its value goes first, before a rule can cut it in two: secrets, and the home directory.
  const folders = redactUserFolders(scrub(redactRememberedSentrySecrets(text)));
  const headers = scrubCredentialFlags(folders, SECRET).replace(
    INLINE_CREDENTIAL_HEADER,
    (line) => `${line.slice(0, line.indexOf(":"))}: ${SECRET}`,
  );
  const labelled = replaceValues(
    scrubEnvironmentAssignments(headers, SECRET),
    LABELLED,
    (line, start) => quotedEnd(line, start) ?? matchEnd(BARE_VALUE, line, start),
    ([, before, name, sign], value) => (value === SECRET ? undefined : `${before}${name}${sign}${SECRET}`),
  );
  const known = redactRememberedSentrySecrets(scrubSerializedHeaders(labelled));
  const scrubPiece = (piece: string) => redactText(scrub(redactRememberedSentrySecrets(piece)), "", ownEmail);
  const addresses = scrubRelativeUrlQueries(scrubUrls(known, scrubPiece), SECRET);
  return redactText(addresses, "", ownEmail).replace(MARKS, SECRET);
}

function scrubUrls(text: string, scrub: TextScrub): string {
  if (!text.includes("://")) return text;
  const results = new Map<string, string>();
  let remembered = 0;
  return text.replace(URLS, (address) => {
    const known = results.get(address);
    if (known !== undefined) return known;
    const result = scrubReportUrl(address, scrub);
    remembered += address.length + result.length;
    if (remembered <= URL_MEMORY) results.set(address, result);
    return result;
  });
}

// Values

const BODY_FIELD = /(?:^|[_-])body$/i;
const CREDENTIAL_FIELD = new RegExp(CREDENTIAL_NAME, "i");
const HEADER_NAME = /^(?:(?:proxy[-_]?)?authorization|cookies?|set-cookie|x-api-key)$/i;
const DEPTH_LIMIT = 32;

interface ValueOptions {
  /** Contexts that are named like content but hold facts about a chat. */
  readonly structuredContexts?: readonly string[];
}

/** Events of the main process tell about the chat that a problem report came from. */
export const MAIN_OPTIONS: ValueOptions = { structuredContexts: ["chat"] };

export function scrubReportValue(
  value: unknown,
  scrub: TextScrub,
  { structuredContexts = [] }: ValueOptions = {},
): unknown {
  const seen = new Set<object>();

  const scrubText = (text: string) => scrubReportText(text, scrub);

  const scrubAny = (inner: unknown, path: readonly string[], depth: number, isHeaders: boolean): unknown => {
    if (typeof inner === "string") return scrubText(inner);
    if (typeof inner === "function" || typeof inner === "symbol") return "[Unsupported]";
    if (typeof inner === "bigint") return String(inner);
    if (typeof inner !== "object" || inner === null) return inner;
    if (seen.has(inner)) return "[Circular]";
    if (depth >= DEPTH_LIMIT) return "[Truncated]";
    seen.add(inner);
    if (!Array.isArray(inner)) return scrubRecord(inner, path, depth);
    const [name] = inner;
    if (isHeaders && inner.length === 2 && typeof name === "string" && HEADER_NAME.test(name))
      return [scrubText(name), SECRET];
    return inner.map((item) => scrubAny(item, path, depth + 1, isHeaders));
  };

  const isKept = (key: string, field: unknown, path: readonly string[]): boolean => {
    if (!isDropped(key, field)) return true;
    const isContext = path.length === 1 && path[0] === "contexts" && structuredContexts.includes(key);
    return isContext && isStructuredChatContext(key, field);
  };

  const scrubRecord = (record: object, path: readonly string[], depth: number) => {
    const scrubField = (key: string, field: unknown): unknown => {
      const scrubInner = (entry: unknown) =>
        scrubAny(entry, [...path, key], depth + 1, key.toLowerCase() === "headers");
      if (CREDENTIAL_FIELD.test(key) && !isEnvironmentSelector(key) && !isCount(key, field)) return SECRET;
      if (typeof field === "string" && isSecretBehind(key, field)) return SECRET;
      const environment = scrubEnvironmentContainer(key, field, scrubText, scrubInner);
      if (environment !== undefined) return environment;
      if (key === "url" && typeof field === "string") return scrubText(scrubReportUrl(field, scrub));
      return scrubInner(field);
    };
    return Object.fromEntries(
      Object.entries(record)
        .filter(([key, field]) => isKept(key, field, path))
        .map(([key, field]) => [scrubText(key), scrubField(key, field)]),
    );
  };

  return scrubAny(value, [], 0, false);
}

const isDropped = (key: string, field: unknown): boolean =>
  BODY_FIELD.test(key) || isContentField(key, field);

const isCount = (key: string, field: unknown): boolean => typeof field === "number" && isMeasure(key, field);

// Events

type Contexts = Record<string, Record<string, unknown> | undefined>;

export function scrubSentryEvent(event: Event, scrub: ContactScrub, options: ValueOptions = {}): Event {
  rememberEnvironmentSecrets();
  // A release looks like an e-mail address, and an environment like a process's.
  const { release, environment, server_name: _, sdkProcessingMetadata: __, ...fields } = event;
  const { contexts = {}, tags = {}, ...rest } = fields;
  const { runtime: ___, stderr_tail: stderrTail, machine, ...others } = contexts as Contexts;
  const isInstall = isLinuxInstallFailure(event);
  const { update_install_exit_code: exitCode, ...otherTags } = tags;
  const metrics = pickResourceMetrics(machine, RESOURCE_METRICS);

  const scrubbed = scrubReportValue(
    {
      ...rest,
      contexts: { ...others, ...(machine && { machine: metrics }) },
      tags: mergeResourcePressure({ ...otherTags, ...(isInstall && { update_install_exit_code: exitCode }) }),
    },
    (text) => scrub(text),
    options,
  ) as Event;

  const tail =
    isInstall && stderrTail && normalizeInstallStderr(stderrTail.text, stderrTail.stderr_dropped_lines);
  const whole = {
    ...scrubbed,
    ...(release !== undefined && { release }),
    ...(environment !== undefined && { environment: scrubReportText(environment, (text) => scrub(text)) }),
    contexts: { ...scrubbed.contexts, ...(tail && { stderr_tail: { ...tail } }) },
  };
  return withContact(whole, event, scrub);
}

/** An installer's own exit code; 126 says that it could not be run. */
const isInstallerExit = (code: unknown): boolean =>
  code === "unknown" ||
  (typeof code === "string" && /^(?:0|[1-9]\d{0,2})$/.test(code) && code !== "126" && Number(code) <= 255);

const isLinuxInstallFailure = ({ type, tags = {} }: Event): boolean =>
  type === undefined &&
  tags.os === "linux" &&
  tags.error_site === "update.install" &&
  tags.update_stage === "install" &&
  isInstallerExit(tags.update_install_exit_code);

/** The address that an answer goes to stays readable where it stands as such, and only there. */
function withContact(scrubbed: Event, original: Event, scrub: ContactScrub): Event {
  const feedback = original.type === "feedback" ? original.contexts?.feedback : undefined;
  const own = original.user?.email;
  const contact = typeof feedback?.contact_email === "string" ? feedback.contact_email : own;
  if (typeof contact !== "string" || contact === "") return scrubbed;
  const shown = scrubReportText(contact, (text) => scrub(text, contact), contact);
  return {
    ...scrubbed,
    ...(own === contact && { user: { ...scrubbed.user, email: shown } }),
    ...(feedback?.contact_email === contact && {
      contexts: {
        ...scrubbed.contexts,
        feedback: { ...scrubbed.contexts?.feedback, contact_email: shown },
      },
    }),
  };
}

export function scrubBreadcrumb(breadcrumb: Breadcrumb, scrub: TextScrub): Breadcrumb;
export function scrubBreadcrumb(breadcrumb: Breadcrumb | null, scrub: TextScrub): Breadcrumb | null;
export function scrubBreadcrumb(breadcrumb: Breadcrumb | null, scrub: TextScrub): Breadcrumb | null {
  if (breadcrumb === null) return null;
  rememberEnvironmentSecrets();
  const { message, data = {} } = breadcrumb;
  return {
    ...breadcrumb,
    ...(message !== undefined && { message: scrubReportText(message, scrub) }),
    data: scrubReportValue(data, scrub) as Record<string, unknown>,
  };
}

const rememberedVariables = new Map<string, string>();
let isUpToDate = false;

/** Credentials in this process's environment are hidden from now on, wherever they stand. */
export function rememberEnvironmentSecrets(): void {
  // Reading the environment is slow: whoever scrubs a whole list at one go has it read once.
  if (isUpToDate) return;
  isUpToDate = true;
  queueMicrotask(() => {
    isUpToDate = false;
  });
  for (const [name, value = ""] of Object.entries(process.env)) {
    if (rememberedVariables.get(name) === value) continue;
    rememberedVariables.set(name, value);
    if (isCredentialEnvironmentValue(name, value)) rememberSentrySecret(value);
  }
}

// Contexts that belong to the reports of one place only

const REJECTION_TEXT_LIMIT = 500;
const filtered = new WeakSet<Client>();

/** Takes out of every event what only another place may report, whoever put it in. */
export function installEventContextFilter(client: Client): void {
  if (filtered.has(client)) return;
  filtered.add(client);
  client.on("beforeSendEvent", (event) => {
    if (event.contexts) event.contexts = ownContexts(event);
    for (const exception of event.exception?.values ?? []) {
      if (exception.value !== undefined && exception.mechanism?.type.includes("unhandledrejection"))
        exception.value = exception.value.slice(0, REJECTION_TEXT_LIMIT).replace(/[\ud800-\udbff]$/, "");
    }
  });
}

function ownContexts({ contexts, tags = {} }: Event): Event["contexts"] {
  const { page_transition, vad_capture, proxy_publish, proxy_resolve, process_start_time, ...others } =
    contexts as Contexts;
  const { error_site: site, failure_kind: kind } = tags;
  const own: Contexts = {
    page_transition:
      site === "shell.page-transition" ? PageTransitionSchema.safeParse(page_transition).data : undefined,
    vad_capture: site === "voice.brainstorm" ? VadCaptureSchema.safeParse(vad_capture).data : undefined,
    proxy_publish: proxyPublishTimeoutDetail(site, kind, proxy_publish),
    proxy_resolve: proxyResolveTimeoutDetail(site, kind, proxy_resolve),
    process_start_time: startTimeTimeoutDetail(site, kind, process_start_time),
  };
  return { ...others, ...Object.fromEntries(Object.entries(own).filter(([, detail]) => detail)) };
}
