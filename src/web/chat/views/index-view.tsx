import { type ReactNode, useEffect, useMemo, useRef } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import type { RecordRow } from "../../stores/records";
import { parseMarkdown } from "../markdown/parse";
import { type CardsOfMessage, MessageCardsContext } from "../transcript/message-cards";
import type { TranscriptTurn } from "../transcript/model/model";
import { ViewCardGroup } from "./cards";
import { useViewsClient } from "./client-store";
import type { ChatViewsController } from "./controller";
import { type ViewLinkSource, type ViewReferences, viewLinksPlugin } from "./links-transform";
import { useViewsPanel, type ViewSource, type ViewsPanel } from "./panel/context";
import { transcriptViewKey, type ViewScope, viewKey, viewOwnerOfChat } from "./reference";

interface ThreadViewIndexProps {
  readonly chat: RecordRow<"chats"> | undefined;
  readonly turns: readonly TranscriptTurn[];
  /** In which the coworker works. */
  readonly folder: string | undefined;
  readonly children: ReactNode;
}

/** Lets the chat's messages show the files that they link, and tells the panel which there are. */
export function ThreadViewIndex({ chat, turns, folder, children }: ThreadViewIndexProps) {
  const controller = useViewsClient();
  const panel = useViewsPanel();
  const sessionId = chat?.value.active_session_id ?? "";
  const owner = viewOwnerOfChat(chat);
  const isOwned = owner !== null;
  const { projectId, personalChatId } = owner ?? {};
  const cardsOf = useMemo(
    () =>
      controller && isOwned
        ? createMessageCards(controller, viewScope(projectId, personalChatId), sessionId)
        : null,
    [controller, isOwned, projectId, personalChatId, sessionId],
  );
  return (
    <MessageCardsContext value={cardsOf}>
      {children}
      {controller && isOwned && panel && (
        <ViewIndex {...{ turns, sessionId, folder, controller, panel, projectId, personalChatId }} />
      )}
    </MessageCardsContext>
  );
}

const viewScope = (projectId: string | undefined, personalChatId: string | undefined): ViewScope => ({
  ...(projectId !== undefined && { projectId }),
  ...(personalChatId !== undefined && { personalChatId }),
});

const createMessageCards =
  (controller: ChatViewsController, owner: ViewScope, chatSession: string): CardsOfMessage =>
  (sessionId, seq) =>
  () => {
    const references: ViewReferences = new Map();
    return {
      step: viewLinksPlugin({ ...owner, sessionId: sessionId || chatSession, seq }, references),
      draw(numbers) {
        const found = numbers.split(" ").flatMap((number) => references.get(number) ?? []);
        return <ViewCardGroup references={found} controller={controller} />;
      },
    };
  };

interface ViewIndexProps {
  readonly turns: readonly TranscriptTurn[];
  /** Of turns that name none. */
  readonly sessionId: string;
  readonly folder: string | undefined;
  readonly controller: ChatViewsController;
  readonly panel: ViewsPanel;
  readonly projectId: string | undefined;
  readonly personalChatId: string | undefined;
}

/** Keeps the panel's sources in step with the transcript, of which only finished turns count. */
export function ViewIndex(props: ViewIndexProps) {
  const { turns, sessionId, folder, controller, panel, projectId, personalChatId } = props;
  const { scope, reconcileSources } = panel;
  const sourcesOf = useMemo(() => {
    const known = new WeakMap<TranscriptTurn, readonly ViewSource[]>();
    return (turn: TranscriptTurn) => {
      const sources =
        known.get(turn) ??
        linksOfTurn(turn, { ...viewScope(projectId, personalChatId), sessionId }).map((link): ViewSource => {
          const reference = { ...link, chat: scope, ...(folder !== undefined && { folder }) };
          const { seq, entry, title } = reference;
          const place = { sessionId: reference.sessionId, seq, entry, title };
          return {
            id: transcriptViewKey(reference),
            key: viewKey(reference),
            reference,
            controller,
            ...place,
          };
        });
      known.set(turn, sources);
      return sources;
    };
  }, [sessionId, folder, controller, scope, projectId, personalChatId]);

  const told = useRef<readonly ViewSource[]>([]);
  const tell = useStableCallback((sources: readonly ViewSource[]) => {
    const before = new Set(told.current);
    const now = new Set(sources);
    const removed = told.current.filter((source) => !now.has(source));
    const added = sources.filter((source) => !before.has(source));
    told.current = sources;
    if (removed.length === 0 && added.length === 0) return;
    reconcileSources(
      removed,
      added,
      sources.map(({ id }) => id),
    );
  });

  const isFinished = turns.at(-1)?.completed === true;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what a coworker does meanwhile changes no finished turn.
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let next = turns.length - 1;
    const finished = (turn: TranscriptTurn | undefined) => (turn?.completed ? sourcesOf(turn) : []);
    // The latest first: those are in view.
    const readOn = () => {
      const pause = performance.now() + SLICE_MS;
      for (; next >= 0 && performance.now() < pause; next -= 1) finished(turns[next]);
      if (next < 0 || told.current.length === 0) tell(turns.slice(next + 1).flatMap(finished));
      if (next >= 0) timer = setTimeout(readOn);
    };
    readOn();
    return () => clearTimeout(timer);
  }, [turns.length, turns[0], isFinished, sourcesOf, tell]);
  useEffect(() => () => tell([]), [tell]);
  return null;
}

/** How long the page may stand still for the links of a long chat. */
const SLICE_MS = 8;
const LINK_TO_FILE = /\]\(\s*<?[^()\n]*\.(?:html|md|csv)|^ {0,3}\[[^\]\n]+\]:.*\.(?:html|md|csv)/im;
const NO_LABELS = { footnotes: "", backReference: "" };
/** Links to files stand at the end of an answer. */
const READ_CHARACTERS = 50_000;

function linksOfTurn({ items, origin }: TranscriptTurn, source: Omit<ViewLinkSource, "seq">) {
  return items.flatMap((item) => {
    if (item.type !== "text" || item.subject !== undefined || !LINK_TO_FILE.test(item.text)) return [];
    const references: ViewReferences = new Map();
    const place = { ...source, ...(origin && { sessionId: origin.sessionId }), seq: item.seq };
    const end = item.text.slice(-READ_CHARACTERS);
    viewLinksPlugin(place, references)(parseMarkdown(end, "view-index-", NO_LABELS));
    return [...references.values()];
  });
}
