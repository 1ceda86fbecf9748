import { dictationRequests } from "@mivo/shared/bridge/requests/dictation";
import type { DictationSpeechReply, DictationSpeechRequest } from "@mivo/shared/dictation/contract";
import { appScopeOf, type RecordOwner } from "@mivo/shared/records/owner-scope";
import { z } from "zod";
import { guardLazyImport } from "../device/app-updated";
import { askBridge, bridgeOf } from "../device/bridge";
import { currentDraft, isDraftOf, setDraftText } from "../stores/drafts";
import { finishBeforeEnd } from "../stores/kept-drafts";
import { onAppDataReset, onRecordGone } from "../stores/lifecycle";
import { subscribeLoadedTables, tablesLoaded } from "../stores/loaded";
import { recordsOwner } from "../stores/record-session";
import { selectionIn, type TextSelection } from "../ui/selection";
import { dismissToastsByTitle, pushToast, showErrorToast } from "../ui/toasts";
import { createDictationSession, type DictationFailureKind, type DictationPhase } from "./session";
import { spliceWithSpacing } from "./splice";

// What is dictated goes into the draft for which it was said, also when its message box or the page has gone by then.

export type Dictation = ReturnType<typeof createDictation>;

/** Those whose text is still to come, by draft. */
const underWay = new Map<string, Dictation>();

/** Loaded once somebody speaks. */
const loadSound = () => guardLazyImport(() => import("./sound"));

export const isDictationOffered = () => bridgeOf()?.features.localHost === true;

export const isBusyDictating = (phase: DictationPhase): boolean =>
  phase === "preparing" || phase === "listening" || phase === "writing";

/** Says why nothing was written. */
export function showDictationFailure(
  kind: Exclude<DictationFailureKind, "silent">,
  retry: (() => void) | undefined,
  extra: Omit<Parameters<typeof showErrorToast>[1], "retry" | "detail"> = {},
): void {
  showErrorToast(
    { key: `dictation.mic.${kind}.title` },
    { ...extra, detail: { key: `dictation.mic.${kind}.detail` }, ...(retry && { retry }) },
  );
}

/** The dictation into a draft: the one under way, or the next one. */
export const dictationInto = (draftId: string): Dictation =>
  underWay.get(draftId) ?? createDictation(draftId);

function createDictation(draftId: string) {
  const caret = { current: 0 };
  let place: TextSelection = { text: "", start: 0, end: 0 };
  /** Begins anew in the message box that shows the draft; null where none does. */
  let again: (() => void) | null = null;

  async function request(sent: DictationSpeechRequest): Promise<DictationSpeechReply> {
    if (!isDictationOffered()) throw new Error("Dictation needs desktop");
    if (sent.action === "begin") {
      // The main process hears one at a time, and would give up what it has yet to write down.
      await finishDictations(dictation);
      if (underWay.get(draftId) !== dictation) return { ok: false, error: "error" };
      keepOverReload({ sessionId: sent.sessionId, draftId, place });
    }
    return askBridge(bridgeOf(), dictationRequests.dictationSpeech, sent);
  }

  function insert(text: string): void {
    const { text: written } = currentDraft(draftId);
    const { start, end } = selectionIn(written, place);
    const { value, caret: behind } = spliceWithSpacing(written, start, end, text);
    caret.current = behind;
    setDraftText(draftId, value);
  }

  function tellFailure(kind: DictationFailureKind): void {
    if (kind !== "silent") showDictationFailure(kind, again ?? undefined);
    else if (again)
      pushToast({
        tone: "info",
        title: { key: "dictation.mic.silent.title" },
        detail: { key: "dictation.mic.silent.detail" },
      });
  }

  const session = createDictationSession({
    request,
    capture: async (...given) => (await loadSound()).captureMicrophone(...given),
    ready: () => void loadSound().then(({ playDictationChime }) => playDictationChime()),
    schedule(run, ms) {
      const timer = setTimeout(run, ms);
      return () => clearTimeout(timer);
    },
    observeCancel: (listener) => bridgeOf()?.onDictationSpeechCancel(listener) ?? (() => {}),
    insert,
    failure: tellFailure,
  });
  const dictation = {
    ...session,
    /** Where the text that was put in ends. */
    caret,
    start(selection: TextSelection): Promise<void> {
      place = selection;
      for (const kind of ["silent", "blocked", "error"] as const)
        dismissToastsByTitle(`dictation.mic.${kind}.title`);
      return session.start();
    },
    resume(sessionId: string, selection: TextSelection): Promise<void> {
      place = selection;
      return session.resume(sessionId);
    },
    /** A message box shows the draft, until the returned function is called: the person goes on elsewhere. */
    show(startAgain: () => void): () => void {
      again = startAgain;
      return () => {
        if (again === startAgain) again = null;
        if (session.getSnapshot() === "preparing") session.cancel();
        else void session.finish();
      };
    },
  };
  session.subscribe(() => {
    if (isBusyDictating(session.getSnapshot())) underWay.set(draftId, dictation);
    else if (underWay.delete(draftId)) keepOverReload(null);
  });
  return dictation;
}

/** Ends when all that was dictated is in its draft. */
export async function finishDictations(except?: Dictation): Promise<void> {
  await Promise.all([...underWay.values()].map((one) => one !== except && one.finish()));
}

finishBeforeEnd(finishDictations);

onAppDataReset(() => {
  for (const dictation of underWay.values()) dictation.cancel();
});
onRecordGone((table, id) => {
  for (const [draftId, dictation] of underWay) if (isDraftOf(draftId, table, id)) dictation.cancel();
});

const KeptDictationSchema = z.object({
  sessionId: z.string(),
  draftId: z.string(),
  place: z.object({ text: z.string(), start: z.number(), end: z.number() }),
});
type KeptDictation = z.infer<typeof KeptDictationSchema>;

/** Whoever signs in next finds only their own. */
const keptKey = (owner: RecordOwner) => `mivo.dictation:${appScopeOf(owner)}`;

function keepOverReload(dictation: KeptDictation | null): void {
  const owner = recordsOwner();
  if (!owner) return;
  if (dictation) sessionStorage.setItem(keptKey(owner), JSON.stringify(dictation));
  else sessionStorage.removeItem(keptKey(owner));
}

/** Has the main process write down what it heard until the page before this one ended. */
function resumeKept(): void {
  const owner = recordsOwner();
  if (!owner || !tablesLoaded(["drafts"]) || underWay.size > 0) return;
  const kept = KeptDictationSchema.safeParse(JSON.parse(sessionStorage.getItem(keptKey(owner)) ?? "null"));
  if (!kept.success) return;
  const { sessionId, draftId, place } = kept.data;
  void dictationInto(draftId).resume(sessionId, place);
}
subscribeLoadedTables(resumeKept);
resumeKept();
