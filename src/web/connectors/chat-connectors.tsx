import type { ConnectorBuiltIn, ConnectorDelivery, ConnectorScope } from "@mivo/shared/connectors/store";
import { type ReactNode, useMemo } from "react";
import { aiAppName } from "../engines/apps/names";
import { useI18n } from "../i18n/use-i18n";
import { coworkerRoute, newChatHash, personalNewHash, projectConnectorsHash } from "../router/hashes";
import { navigate } from "../router/router";
import { Button } from "../ui/button";
import { NavLink } from "../ui/nav-link";
import { useDeliveryInfo } from "./deliveries";
import {
  BrowserToolIcon,
  ConnectorIcon,
  ConnectorNameLink,
  ConnectorRowTitle,
  RetryFailedLine,
} from "./display";
import { type ConnectorsOfSession, connectorsAddedByApp, useConnectorChatProblem } from "./left-out";
import { browserToolName, connectorName } from "./names";
import { ConnectorRowState } from "./row-state";
import type { ConnectorRow } from "./rows";
import { useBrowserUnsupported } from "./scope-section";
import { type ConnectorSwitches, useConnectorScopes } from "./scopes";
import { SwitchList, SwitchRow } from "./switch-list";

interface Named {
  readonly id: string;
  readonly name: string;
}

/** A chat with those whose connectors it gets. */
export interface ChatConnectorsPlace {
  readonly chatId: string;
  readonly coworker: Named;
  readonly project: Named | null;
  readonly status: ConnectorsOfSession | null;
}

interface Places {
  readonly chat: ConnectorScope;
  readonly coworker: ConnectorScope;
  readonly project: ConnectorScope | null;
}

/** Who settles a connector for the chat: the chat itself, or those whose chat it is. */
type SettledBy = ConnectorScope["kind"];

interface ChatSwitch {
  readonly settledBy: SettledBy;
  readonly on: boolean;
}

type Read = Pick<ConnectorSwitches, "on" | "off" | "ready">;

/** A connector of the person's is on in the chat if it is on anywhere above it. */
export function savedInChat(id: string, { chat, coworker, project }: Places, { on }: Read): ChatSwitch {
  if (project && on(id, project)) return { settledBy: "project", on: true };
  if (on(id, coworker)) return { settledBy: "coworker", on: true };
  return { settledBy: "chat", on: on(id, chat) };
}

/** What is built in is off in the chat if it is off anywhere above it. */
export function builtInInChat(
  id: string,
  { chat, coworker, project }: Places,
  { on, off, ready }: Read,
): ChatSwitch {
  if (project && ready(project) && off(id, project)) return { settledBy: "project", on: false };
  if (ready(coworker) && off(id, coworker)) return { settledBy: "coworker", on: false };
  const isOn = on(id, chat) || on(id, coworker) || (project !== null && on(id, project));
  return { settledBy: "chat", on: !off(id, chat) && isOn };
}

interface ChatConnectorsSectionProps {
  readonly place: ChatConnectorsPlace;
  /** The chat's AI app; empty while it is not known. */
  readonly harness: string;
  /** Draws a section of whatever shows the chat's details. */
  readonly section: (title: string, body: ReactNode) => ReactNode;
}

/** The connectors of one chat, which can be turned on and off for it alone. */
export function ChatConnectorsSection({ place, harness, section }: ChatConnectorsSectionProps) {
  const { chatId, coworker, project, status } = place;
  const { text } = useI18n();
  const places: Places = {
    chat: { kind: "chat", id: chatId },
    coworker: { kind: "coworker", id: coworker.id },
    project: project && { kind: "project", id: project.id },
  };
  const { client, snapshot, ...scopes } = useConnectorScopes(
    [places.chat, places.coworker, places.project].filter((each) => each !== null),
  );
  const rows = snapshot?.rows ?? [];
  const builtIns = snapshot?.builtIns ?? [];
  const ids = useMemo(
    () =>
      snapshot
        ? [...snapshot.builtIns.map(({ id }) => id), ...snapshot.rows.map(({ entry }) => entry.id)]
        : [],
    [snapshot],
  );
  const deliveries = useDeliveryInfo(client, chatId, ids);
  const problemOf = useConnectorChatProblem(chatId, status, text);
  const hasNoBrowser = useBrowserUnsupported(harness);
  const added = client && connectorsAddedByApp(chatId, status);
  const hasConnectors = rows.length > 0 || builtIns.length > 0;
  if (!hasConnectors && !added) return null;

  const changeHere = (id: string) => (on: boolean) => void scopes.change({ id }, places.chat, on);
  const isReady = [places.chat, places.coworker, places.project].every(
    (each) => each === null || scopes.ready(each),
  );
  /** What stands below a connector's name. */
  const notesOf = (id: string, { settledBy, on }: ChatSwitch) => (
    <>
      {settledBy !== "chat" && (
        <ConnectorScopeLink
          scope={settledBy === "project" && project ? project : coworker}
          project={settledBy === "project"}
          off={!on}
        />
      )}
      {deliveries.get(id)?.state === "next_chat" && (
        <NextChatNotice
          onNew={() =>
            navigate(project ? newChatHash(project.id, coworker.id) : personalNewHash(coworker.id))
          }
        />
      )}
    </>
  );

  const builtInRow = ({ id, key, off_by_default }: ConnectorBuiltIn) => {
    const here = builtInInChat(id, places, scopes);
    const isUnavailable = key === "claude-in-chrome" && (hasNoBrowser || isUnsupported(deliveries.get(id)));
    const startsOff = off_by_default && here.settledBy === "chat" && !here.on && !scopes.off(id, places.chat);
    const name = browserToolName(key, text);
    return (
      <SwitchRow
        key={id}
        icon={<BrowserToolIcon kind={key} />}
        name={name}
        state={
          here.settledBy === "chat"
            ? {
                on: here.on && !isUnavailable,
                busy: scopes.busy === id,
                disabled: isUnavailable || !isReady,
                onChange: changeHere(id),
              }
            : null
        }
      >
        <ConnectorRowTitle kind={key} name={<ConnectorNameLink id={id} name={name} />}>
          {startsOff && <Caption>{text("connectors.builtIn.linuxOff")}</Caption>}
          {isUnavailable && harness !== "" && (
            <Caption>{text("connectors.builtIn.unavailable", { app: aiAppName(harness) })}</Caption>
          )}
          {notesOf(id, here)}
        </ConnectorRowTitle>
      </SwitchRow>
    );
  };

  const savedRow = (row: ConnectorRow) => {
    const { id, definition } = row.entry;
    const here = savedInChat(id, places, scopes);
    return (
      <SwitchRow
        key={id}
        icon={<ConnectorIcon definition={definition} />}
        name={connectorName(row, text)}
        state={
          here.settledBy === "chat"
            ? {
                on: here.on,
                busy: scopes.busy === id,
                disabled: !scopes.ready(places.chat) || row.statusUnavailable === true,
                onChange: changeHere(id),
              }
            : null
        }
      >
        <ConnectorRowState row={row} leftOut={problemOf(id)} setupClient={client}>
          {notesOf(id, here)}
        </ConnectorRowState>
      </SwitchRow>
    );
  };

  return section(
    text("connectors.title"),
    <>
      {hasConnectors && (
        <>
          <p className="text-pretty text-secondary">{text("connectors.chat.body")}</p>
          <SwitchList label={text("connectors.title")}>
            {builtIns.map(builtInRow)}
            {rows.map(savedRow)}
          </SwitchList>
          <RetryFailedLine failed={scopes.failed} />
        </>
      )}
      {added && <AddedByNote {...added} />}
    </>,
  );
}

const isUnsupported = (delivery: ConnectorDelivery | null | undefined): boolean =>
  delivery?.reason === "unsupported_by_ai_app";

const Caption = ({ children }: { readonly children: ReactNode }) => (
  <span className="wrap-anywhere text-pretty text-caption text-secondary">{children}</span>
);

interface ConnectorScopeLinkProps {
  /** Who has the connector on or off for all their chats. */
  readonly scope: Named;
  readonly project: boolean;
  readonly off: boolean;
}

function ConnectorScopeLink({ scope: { id, name }, project, off }: ConnectorScopeLinkProps) {
  const { text } = useI18n();
  return (
    <Caption>
      {project
        ? text(off ? "connectors.builtIn.offProject" : "connectors.chat.viaProject", { project: name })
        : text(off ? "connectors.builtIn.offTeammate" : "connectors.chat.viaTeammate", { teammate: name })}
      {" · "}
      <NavLink
        href={project ? projectConnectorsHash(id) : coworkerRoute(id, "advanced")}
        track="connectors.chat.change"
        className="font-semibold text-accent-text underline underline-offset-2"
      >
        {text("connectors.chat.change")}
      </NavLink>
    </Caption>
  );
}

/** The AI app takes up no connector while the chat goes on. */
function NextChatNotice({ onNew }: { readonly onNew: () => void }) {
  const { text } = useI18n();
  return (
    <div className="flex flex-col items-start gap-space-6 pt-space-4 text-small">
      <p>
        <span className="font-semibold">{text("connectors.nextChat")}</span>{" "}
        <span className="text-secondary">{text("connectors.chat.notLive")}</span>
      </p>
      <Button variant="secondary" size="sm" track="sidebar.newChat" onClick={onNew}>
        {text("sidebar.newChat")}
      </Button>
    </div>
  );
}

interface AddedByNoteProps {
  /** The AI app's name. */
  readonly app: string;
  readonly names: readonly string[];
}

function AddedByNote({ app, names }: AddedByNoteProps) {
  const { text } = useI18n();
  return (
    <div className="flex flex-col gap-space-4">
      <h3 className="font-semibold">{text("connectors.chat.addedBy", { app })}</h3>
      <p className="text-pretty text-secondary">{text("connectors.chat.addedByBody", { app })}</p>
      <ul className="list-disc pl-space-20">
        {names.map((name) => (
          <li key={name} className="wrap-anywhere">
            {name}
          </li>
        ))}
      </ul>
    </div>
  );
}
