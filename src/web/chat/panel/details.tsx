/*
 * Gathers what the stores know of the open chat into one plain object and draws it as a column of
 * sections. OpenChatDetails reads the hooks, chatDetailsProps derives the data from them without
 * any hook, and the memoized ChatDetails draws it. The derived object passes through
 * useStableValue on its way, because memo can skip a draw only while the props stay identical. The
 * list of files is worked out later, in ChatDetails, since it also needs the views that the panel
 * knows.
 */
import type { Chat } from "@mivo/shared/records/chat";
import { memo, useMemo } from "react";
import { type ChatConnectorsPlace, ChatConnectorsSection } from "../../connectors/chat-connectors";
import { folderLabel, isChatScratchFolder } from "../../coworkers/folder-label";
import { featureOff } from "../../device/bridge";
import { aiAppName } from "../../engines/apps/names";
import { engineModelLabel } from "../../engines/models/label";
import { useStableValue } from "../../hooks/stable-value";
import { useI18n } from "../../i18n/use-i18n";
import { limitsSummary } from "../../limits/links";
import { projectHash } from "../../router/hashes";
import { findSeq } from "../../stores/event-log";
import { useSessionModels } from "../../stores/models";
import { type RecordRow, useHardLimits, useProjects, useSettings } from "../../stores/records";
import { getSessionEvents } from "../../stores/session-events";
import { sessionFolders } from "../../stores/session-folders";
import { BaseButton, LINK_BUTTON_CLASSES } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import { setContinueAfterLimits } from "../delivery/after-limits";
import { useOpenChat } from "../open/open-chat";
import type { ChatViewSource } from "../open/view-source";
import { type ThreadPeople, useThreadPeople } from "../transcript/thread-team/use-thread-team";
import { useViewsPanel, type ViewSource } from "../views/panel/context";
import { CoworkerName, DETAILS_BOX_CLASSES, DetailsRow, DetailsSection } from "./details-pieces";
import { ChatFileRow, chatFileChanges, fileChangesOf, type SessionChanges } from "./file-changes";
import { openChatFolder } from "./open-folder";

/** What a chat's details tell. */
interface ChatDetailsData {
  /**
   * null when the chat's project id matches no project row; the project's row is then left out.
   */
  readonly project: { readonly id: string; readonly name: string } | null;
  /** Where the chat's limits hold: the name of a project or folder. */
  readonly place: string;
  /** Whose chat it is. */
  readonly agent: string;
  /**
   * The chat's own coworker stands in while the people are not known or have no lead.
   */
  readonly lead: string;
  /** Who else takes part. */
  readonly others: readonly string[];
  /** The AI app; empty while it is not known. */
  readonly harness: string;
  /**
   * Empty while the session has no status.
   */
  readonly model: string;
  /** The session that runs it. */
  readonly sessionId: string | null;
  /** null while the beginning of the chat is not read. */
  readonly startedAt: number | null;
  /** The one in which the chat works, then those in which it worked before. */
  readonly folders: readonly string[];
  /**
   * One entry for each segment, or a single one for the active session when the chat has no
   * segments.
   */
  readonly changes: readonly SessionChanges[];
  readonly limits: { readonly count: number; readonly href: string };
  readonly continuesAfterLimits: boolean;
  readonly connectors: ChatConnectorsPlace;
}

interface DetailsSources {
  readonly chatId: string;
  readonly chat: Chat;
  readonly source: ChatViewSource;
  /**
   * True once no older events are left to load; before that the first event at hand may not be the
   * chat's first.
   */
  readonly historyIsWhole: boolean;
  readonly projects: readonly RecordRow<"projects">[];
  readonly limits: readonly RecordRow<"hard_limits">[];
  readonly people: ThreadPeople | null;
}

/**
 * Derives everything anew on each call, so the result is a new object even when nothing in it has
 * changed; the caller has to steady it before it reaches a memoized component.
 */
function chatDetailsProps(sources: DetailsSources): ChatDetailsData {
  const { chat, source, people } = sources;
  const { agent, status, events, segments } = source;
  const project = sources.projects.find(({ id }) => id === chat.project_id);
  const named = project ? { id: project.id, name: project.value.name } : null;
  // The chat's own folder wins over its project's. Where neither is set the value is undefined,
  // and the list of folders holds only the earlier ones.
  const folder = chat.folder ?? project?.value.folder;
  // A chat without segments is treated as one segment, made of the active session and the source's
  // events, so the code below has a single shape to handle. The folders come from the session, not
  // from the chat, so each session's changes are matched with the folders it worked in.
  const changes = (segments ?? [{ sessionId: chat.active_session_id, events }]).map((segment) => ({
    sessionId: segment.sessionId,
    folders: sessionFolders(segment.sessionId),
    events: fileChangesOf(segment.events),
  }));
  // What the coworker wrote before the chat moved stayed there, unless the folder itself has moved.
  const earlier = changes
    .flatMap((session) => session.folders)
    .filter(
      (each) => isChatScratchFolder(each) || sources.projects.some(({ value }) => value.folder === each),
    );
  // The current folder goes first and the Set keeps the first of any duplicates: with "/a" as the
  // current folder and "/b", "/a" as earlier ones, the list is "/a", "/b". An empty project name
  // in the source falls through to the folder's label, as || skips empty strings where ?? would
  // not. In the same way startedAt turns an unread beginning (false) and an empty log (undefined)
  // into null.
  return {
    agent,
    folders: [...new Set([...(folder === undefined ? [] : [folder]), ...earlier])],
    harness: source.harness,
    project: named,
    place: source.project || folderLabel(folder ?? ""),
    lead: people?.lead?.name ?? agent,
    others: people?.others.map(({ name }) => name) ?? [],
    model: status?.model ?? "",
    sessionId: status?.session_id ?? null,
    startedAt: (sources.historyIsWhole && events.at(0)?.at) || null,
    changes,
    limits: limitsSummary(chat.project_id, chat.coworker_id, sources.limits),
    continuesAfterLimits: chat.continue_after_limits === true,
    connectors: {
      chatId: sources.chatId,
      coworker: { id: chat.coworker_id, name: agent },
      project: named,
      status: status && { harness: status.harness, connector_report: status.connector_report },
    },
  };
}

/** The details of the open chat. */
export function OpenChatDetails() {
  // The project, limit and people hooks run even while the chat is unknown, as hooks must be
  // called in the same order on each render; the missing chat is dealt with inside the value
  // below.
  const { chatId, chat, source, history } = useOpenChat();
  const projects = useProjects();
  const limits = useHardLimits();
  const people = useThreadPeople(chatId);
  // The chat changes with every word that is written; what it did to files rarely does.
  const data = useStableValue(
    chat &&
      chatDetailsProps({
        chatId,
        chat,
        source,
        projects,
        limits,
        people,
        historyIsWhole: !history.older,
      }),
  );
  // Without a chat there is no data, and nothing is drawn. Spreading hands over each field as a
  // prop of its own, and memo compares them by identity, so one new array or object among them is
  // enough for a redraw.
  return data && <ChatDetails {...data} chatId={chatId} />;
}

/**
 * One shared empty list, because a new [] on each render would count as a changed dependency and
 * make useMemo build the list of files again.
 */
const NO_VIEWS: readonly ViewSource[] = [];
/**
 * Reads the log at the moment of the call instead of through a hook, so new events do not redraw
 * the details by themselves. The time is null when no event with that number is found.
 */
const eventTime = (sessionId: string, seq: number) => findSeq(getSessionEvents(sessionId), seq)?.at ?? null;

/** What a chat is: who takes part, where it works, what it made and what limits it. */
const ChatDetails = memo(function ChatDetails(props: ChatDetailsData & { readonly chatId: string }) {
  const { project, agent, place, lead, others, harness, startedAt, folders, changes, limits } = props;
  const { text, formatWhen } = useI18n();
  // The list may still be empty here; the model's label is then made from the harness and the
  // model's id with no models to look in.
  const models = useSessionModels(harness, props.sessionId)?.models ?? [];
  const known = useViewsPanel()?.known ?? NO_VIEWS;
  // eventTime is a constant of the module and needs no place among the dependencies. The result
  // stays the same only while both known and changes keep their identity.
  const files = useMemo(() => chatFileChanges({ known, timeOf: eventTime, changes }), [known, changes]);
  // Zero has a text of its own; from one limit on, the count goes into the other text along with
  // the place.
  const limitsText = limits.count === 0 ? "chat.details.limitsNone" : "chat.details.limitsText";
  return (
    <div className="mx-auto flex max-w-measure flex-col gap-space-24 p-space-16 text-small">
      <DetailsSection title={text("chat.details.thisChat")}>
        <dl className="flex flex-col gap-space-8">
          {project && (
            <DetailsRow label={text("chat.details.project")}>
              <NavLink href={projectHash(project.id)} track="chat.details.project" className={LINK_CLASSES}>
                {project.name}
              </NavLink>
            </DetailsRow>
          )}
          <DetailsRow label={text("chat.details.lead")}>
            <CoworkerName name={lead} />
          </DetailsRow>
          {others.length > 0 && (
            <DetailsRow label={text("chat.details.alsoHere")}>
              {others.map((name) => (
                <CoworkerName key={name} name={name} />
              ))}
            </DetailsRow>
          )}
          {harness !== "" && (
            <DetailsRow label={text("chat.details.app")}>
              {engineModelLabel(aiAppName(harness), harness, props.model, models, text)}
            </DetailsRow>
          )}
          {startedAt !== null && (
            <DetailsRow label={text("chat.details.started")}>
              <span className="inline-block first-letter:uppercase">
                {formatWhen(new Date(startedAt), new Date())}
              </span>
            </DetailsRow>
          )}
          {folders.length > 0 && (
            <DetailsRow label={text("chat.details.folderLabel")}>
              {folders.map((folder) => (
                <OpenFolderLink key={folder} folder={folder} />
              ))}
            </DetailsRow>
          )}
        </dl>
      </DetailsSection>
      <ChatConnectorsSection
        place={props.connectors}
        harness={harness}
        section={(title, body) => <DetailsSection title={title}>{body}</DetailsSection>}
      />
      {files.length > 0 && (
        <DetailsSection title={text("chat.details.made")}>
          <ul className="flex flex-col gap-space-10">
            {files.map((file) => (
              <ChatFileRow key={file.type === "view" ? file.key : file.path} item={file} />
            ))}
          </ul>
        </DetailsSection>
      )}
      <AfterLimitNote
        agent={agent}
        on={props.continuesAfterLimits}
        onTurnOff={() => void setContinueAfterLimits(props.chatId, false)}
      />
      <DetailsSection title={text("chat.details.limitsTitle")}>
        <div className={DETAILS_BOX_CLASSES}>
          <p>{text(limitsText, { count: limits.count, project: place })}</p>
          <NavLink href={limits.href} track="chat.details.limitsLink" className={LINK_BUTTON_CLASSES}>
            {text("chat.details.limitsLink")}
          </NavLink>
        </div>
      </DetailsSection>
    </div>
  );
});

/**
 * ChatDetails above uses this too, which works because its body runs only on render, after the
 * whole module has been evaluated.
 */
const LINK_CLASSES = "max-w-full truncate underline-offset-2 hover:underline";

/** A folder's name, which shows the folder in the system's file manager where that is on this computer. */
function OpenFolderLink({ folder }: { readonly folder: string }) {
  const { text } = useI18n();
  const label = folderLabel(folder);
  // Where folders cannot be opened locally the name is plain text and not a dead button. The title
  // is kept in both forms, since a long label is cut off.
  if (featureOff("openLocally"))
    return (
      <span title={label} className="max-w-full truncate">
        {label}
      </span>
    );
  // The label is only for reading; opening needs the full folder path, so that is what the click
  // passes on.
  return (
    <BaseButton
      track="chat.details.folderOpen"
      label={text("chat.details.folderOpen", { folder: label })}
      title={label}
      onClick={() => void openChatFolder(folder)}
      className={`flex items-center gap-space-6 text-left ${LINK_CLASSES}`}
    >
      <Icon name="folder" size={14} />
      <span className="truncate">{label}</span>
    </BaseButton>
  );
}

interface AfterLimitNoteProps {
  readonly agent: string;
  /** The person wanted it in this chat. */
  readonly on: boolean;
  /**
   * Clears the choice for this chat alone; the general setting is not touched.
   */
  readonly onTurnOff: () => void;
}

/** Says that the coworker goes on by itself after a usage limit, where that holds for this chat alone. */
function AfterLimitNote({ agent, on, onTurnOff }: AfterLimitNoteProps) {
  const { text } = useI18n();
  const isOnEverywhere = useSettings().continue_after_limits;
  // With the general setting on, turning it off for this chat is not offered, so the note shows
  // only when on is true and the setting is false.
  if (!on || isOnEverywhere) return null;
  return (
    <DetailsSection title={text("chat.details.afterLimit")}>
      <div className={DETAILS_BOX_CLASSES}>
        <p className="font-semibold">{text("chat.details.afterLimitTitle")}</p>
        <p>{text("chat.details.afterLimitText", { agent })}</p>
        <BaseButton track="chat.details.afterLimitOff" onClick={onTurnOff} className={LINK_BUTTON_CLASSES}>
          {text("chat.details.afterLimitOff")}
        </BaseButton>
      </div>
    </DetailsSection>
  );
}
