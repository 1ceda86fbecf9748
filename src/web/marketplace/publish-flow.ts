import {
  type ExportFile,
  type ExportItem,
  type ExportReply,
  ExportReplySchema,
  type ExportRequest,
} from "@mivo/shared/marketplace/export";
import { type Metadata, MetadataSchema, skillNames } from "@mivo/shared/marketplace/items";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore, type ExternalStore } from "@mivo/shared/stores/external-store";
import type { Schedule } from "@mivo/shared/values/schedule";
import { z } from "zod";
import type { Form, FormDraft } from "../stores/form-draft";
import { defaultExportSelection } from "./export-selection";

const BUSY_RETRY_MS = 250;
export const MAX_NOTICES = 32;

/** What the person writes for the public, in the order of the form. */
export const PUBLISH_FIELDS = [
  { field: "title", label: "marketplace.publishTitle" },
  { field: "description", label: "marketplace.description" },
  { field: "inputs", label: "marketplace.publishInputs" },
  { field: "outputs", label: "marketplace.results" },
  { field: "requirements", label: "marketplace.requirements" },
  { field: "author", label: "marketplace.authorName" },
  { field: "version_label", label: "marketplace.versionLabel" },
] as const;

export interface PublishState {
  readonly reply: ExportReply | null;
  readonly busy: boolean;
  /** Another request for the item has to end first; this one is then sent again. */
  readonly waiting: boolean;
  /** What was asked last. */
  readonly action: ExportRequest["action"];
  readonly metadata: Metadata | null;
  readonly files: readonly ExportFile[];
  /** Paths, sorted. */
  readonly chosen: readonly string[];
}

export interface PublishFlow {
  readonly store: Pick<ExternalStore<PublishState>, "getSnapshot" | "subscribe">;
  readonly send: (request: ExportRequest) => Promise<void>;
  readonly edit: (changes: Partial<Metadata>) => void;
  readonly toggle: (path: string) => void;
  /** Nothing that is still to come counts any more. */
  readonly close: () => void;
}

const text = z.string();

/** What the person writes and chooses. Much of it may still be missing, or too long. */
const PublishWordsSchema = z.object({
  metadata: MetadataSchema.extend({
    title: text,
    description: text,
    inputs: text,
    outputs: text,
    requirements: text,
    author: text,
    version_label: text,
    notices: z.array(z.object({ path: text, author: text, licence: text })),
  }),
  chosen: z.array(text),
});
type PublishWords = z.infer<typeof PublishWordsSchema>;

export const PUBLISH_FORM: Form<PublishWords | null> = {
  name: "publish",
  schema: PublishWordsSchema,
  start: null,
};

interface PublishFlowOptions {
  readonly item: ExportItem;
  readonly ask: (request: ExportRequest) => Promise<unknown>;
  readonly schedule: Schedule;
  /** Keeps what the person wrote and chose until it is published. */
  readonly draft: FormDraft<PublishWords | null>;
}

/** One publication, from the choice of files to the answer of the marketplace. */
export function createPublishFlow({ item, ask, schedule, draft }: PublishFlowOptions): PublishFlow {
  const store = createExternalStore<PublishState>({
    reply: null,
    busy: true,
    waiting: false,
    action: "preview",
    metadata: null,
    files: [],
    chosen: [],
    ...draft.get(),
  });
  const change = (changes: Partial<PublishState>) => store.set({ ...store.getSnapshot(), ...changes });
  /** The person changes something. */
  function write(changes: Partial<Pick<PublishState, "metadata" | "chosen">>) {
    change(changes);
    const { metadata, chosen } = store.getSnapshot();
    if (metadata) draft.set({ metadata, chosen: [...chosen] });
  }
  let newest = 0;
  let cancelRetry = () => {};

  async function read(request: ExportRequest): Promise<ExportReply> {
    try {
      return ExportReplySchema.parse(await ask(request));
    } catch (error) {
      reportHandledError(error, { site: "marketplace.publish.reply" });
      return { state: "failed", error: "unavailable" };
    }
  }

  async function send(request: ExportRequest): Promise<void> {
    cancelRetry();
    newest += 1;
    const own = newest;
    change({ busy: true, action: request.action });
    const reply = await read(request);
    if (own !== newest) return;
    if (reply.state === "published") draft.set(null);
    if (reply.state === "busy") {
      change({ waiting: true });
      cancelRetry = schedule(() => void send(request), BUSY_RETRY_MS);
    } else change({ ...afterReply(item, store.getSnapshot(), reply), busy: false, waiting: false });
  }

  return {
    store,
    send,
    edit(changes) {
      const { metadata } = store.getSnapshot();
      if (metadata) write({ metadata: { ...metadata, ...changes } });
    },
    toggle(path) {
      const { chosen } = store.getSnapshot();
      const rest = chosen.filter((each) => each !== path);
      write({ chosen: rest.length < chosen.length ? rest : [...chosen, path].sort() });
    },
    close() {
      cancelRetry();
      newest += 1;
    },
  };
}

/** Keeps what the person wrote and chose, until a version of it is public. */
function afterReply({ kind }: ExportItem, state: PublishState, reply: ExportReply): Partial<PublishState> {
  if (reply.state !== "selection") return { reply };
  const isFresh = state.metadata === null || state.reply?.state === "published";
  const { files } = reply;
  return {
    reply,
    files,
    chosen: defaultExportSelection(isFresh, state.chosen, files, kind).sort(),
    ...(isFresh && { metadata: reply.metadata }),
  };
}

/** The dialog cannot be left while it is open whether something became public. */
export const isPublishLocked = ({ busy, waiting, action }: PublishState): boolean =>
  busy && !(waiting && action !== "submit");

export const canPrepare = ({ metadata, chosen }: PublishState): boolean =>
  metadata !== null &&
  chosen.length > 0 &&
  PUBLISH_FIELDS.every(({ field }) => metadata[field].trim() !== "") &&
  MetadataSchema.safeParse(metadata).success;

/** Asks for a snapshot of exactly what the person saw and chose; null before there is anything to choose from. */
export function prepareRequest(
  item: ExportItem,
  { metadata, files, chosen }: PublishState,
): ExportRequest | null {
  if (!metadata) return null;
  const expected = files
    .filter(({ path }) => chosen.includes(path))
    .map(({ path, bytes, sha256 }) => ({ path, bytes, sha256 }));
  const paths = expected.map(({ path }) => path);
  const skills = skillNames(paths);
  return { action: "prepare", item, files: paths, expected, metadata: { ...metadata, skills } };
}
