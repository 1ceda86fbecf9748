import type { ConnectorScope } from "@mivo/shared/connectors/store";
import { type ReactNode, useId } from "react";
import { aiAppName } from "../engines/apps/names";
import { useI18n } from "../i18n/use-i18n";
import { SETTINGS_HASH } from "../router/hashes";
import { useHarnesses } from "../stores/harnesses";
import { EmptyState } from "../ui/empty-state";
import { NavLink } from "../ui/nav-link";
import { Switch } from "../ui/switch";
import { BrowserToolIcon, ConnectorIcon, ConnectorRowTitle, RetryFailedLine } from "./display";
import { browserToolName, connectorName } from "./names";
import { ConnectorRowState } from "./row-state";
import { useConnectorScopes } from "./scopes";

interface ConnectorScopeSectionProps {
  readonly scope: ConnectorScope;
  /** The AI app that is used there, where it is known. */
  readonly engine: string | null;
  readonly title?: string;
  readonly body: string;
}

/** All connectors with their switches for one coworker or project. */
export function ConnectorScopeSection({ scope, engine, title, body }: ConnectorScopeSectionProps) {
  const { text } = useI18n();
  const headingId = useId();
  const { harnesses } = useHarnesses();
  const { client, snapshot, ...switches } = useConnectorScopes([scope]);
  if (!snapshot) return null;
  const { rows, builtIns } = snapshot;
  const lacksBrowser = harnesses.some(
    ({ id, supports_browser }) => id === engine && supports_browser === false,
  );
  const isReady = switches.ready(scope);
  const switchOf = (id: string, label: string, isUnavailable: boolean) => (
    <Switch
      inline
      label={label}
      track="connectors.title"
      checked={!isUnavailable && switches.on(id, scope)}
      disabled={isUnavailable || !(isReady || switches.busy === id)}
      busy={switches.busy === id}
      onChange={(on) => void switches.change({ id }, scope, on)}
    />
  );
  return (
    <section aria-labelledby={title && headingId} className="flex w-full flex-col gap-space-10">
      {title && (
        <h2 id={headingId} className="font-semibold">
          {title}
        </h2>
      )}
      <p className="text-secondary text-small">{body}</p>
      {rows.length + builtIns.length === 0 ? (
        <EmptyState
          tone="dashed"
          title={text("connectors.empty.title")}
          body={text("connectors.empty.body")}
        />
      ) : (
        <ul
          aria-label={text("connectors.title")}
          className="divide-y divide-subtle overflow-hidden rounded-lg border border-subtle bg-surface"
        >
          {builtIns.map(({ id, key }) => {
            const name = browserToolName(key, text);
            const isUnavailable = key === "claude-in-chrome" && lacksBrowser;
            return (
              <Row key={id} icon={<BrowserToolIcon kind={key} />} control={switchOf(id, name, isUnavailable)}>
                <ConnectorRowTitle kind={key} name={name}>
                  {isUnavailable && engine && (
                    <span className="text-caption text-secondary">
                      {text("connectors.builtIn.unavailable", { app: aiAppName(engine) })}
                    </span>
                  )}
                </ConnectorRowTitle>
              </Row>
            );
          })}
          {rows.map((row) => {
            const { id, definition } = row.entry;
            const control = switchOf(id, connectorName(row, text), row.statusUnavailable === true);
            return (
              <Row key={id} icon={<ConnectorIcon definition={definition} />} control={control}>
                <ConnectorRowState row={row} setupClient={client} />
              </Row>
            );
          })}
        </ul>
      )}
      <RetryFailedLine failed={switches.failed} />
      <NavLink
        href={SETTINGS_HASH}
        track="connectors.manage"
        className="mivo-touch self-start font-semibold text-accent-text text-small hover:underline"
      >
        {text("connectors.manage")}
      </NavLink>
    </section>
  );
}

interface RowProps {
  readonly icon: ReactNode;
  readonly control: ReactNode;
  readonly children: ReactNode;
}

const Row = ({ icon, control, children }: RowProps) => (
  <li className="flex min-h-row items-center gap-space-12 px-space-14 py-space-10">
    {icon}
    {children}
    {control}
  </li>
);
