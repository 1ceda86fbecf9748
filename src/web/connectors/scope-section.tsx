/*
 * Lists the built-in browser tools and the person's connectors with a switch for each, for a
 * single coworker or project. `useConnectorScopes` supplies the rows, the state of the switches
 * and the change function; `stateOf` turns these into what a switch row needs. A change goes back
 * through the same hook, which allows one at a time and reads anew after a failure.
 */
import type { ConnectorScope } from "@mivo/shared/connectors/store";
import { useId } from "react";
import { aiAppName } from "../engines/apps/names";
import { useI18n } from "../i18n/use-i18n";
import { SETTINGS_HASH } from "../router/hashes";
import { useHarnesses } from "../stores/harnesses";
import { LINK_BUTTON_CLASSES } from "../ui/button";
import { EmptyState } from "../ui/empty-state";
import { NavLink } from "../ui/nav-link";
import {
  BrowserToolIcon,
  ConnectorIcon,
  ConnectorNameLink,
  ConnectorRowTitle,
  RetryFailedLine,
} from "./display";
import { browserToolName, connectorName } from "./names";
import { ConnectorRowState } from "./row-state";
import { useConnectorScopes } from "./scopes";
import { SwitchList, SwitchRow } from "./switch-list";

/** Whether an AI app is known to have no browser that coworkers could use. */
export function useBrowserUnsupported(engine: string | null | undefined): boolean {
  // False also covers an engine that is not given, not in the list, or silent about browsers: only
  // an explicit false counts as unsupported.
  const { harnesses } = useHarnesses();
  return harnesses.some(({ id, supports_browser }) => id === engine && supports_browser === false);
}

interface ConnectorScopeSectionProps {
  readonly scope: ConnectorScope & { readonly kind: "coworker" | "project" };
  /** The AI app that works there, where it is one. */
  readonly engine?: string | null;
  readonly heading?: string;
  readonly body: string;
}

/** The connectors that all chats of a coworker or project get. */
export function ConnectorScopeSection({ scope, engine, heading, body }: ConnectorScopeSectionProps) {
  const { text } = useI18n();
  const titleId = useId();
  // The array is new on each render, which is fine because the hook compares the places by value
  // before it reads. Client and snapshot are taken out so that `scopes` holds just the switches.
  const { client, snapshot, ...scopes } = useConnectorScopes([scope]);
  const hasNoBrowser = useBrowserUnsupported(engine);
  // Nothing is drawn until there are rows to show. A later reading keeps the earlier snapshot, so
  // the list does not vanish while it is refreshed.
  if (!snapshot) return null;
  const { rows, builtIns } = snapshot;
  // Built-ins count as well: with no added connectors but one browser tool, the list is shown and
  // not the empty state.
  if (rows.length === 0 && builtIns.length === 0)
    return (
      <EmptyState
        tone="dashed"
        pose="connector"
        title={text("connectors.empty.title")}
        body={text("connectors.empty.body")}
      />
    );
  // An unavailable tool is shown as off whatever is stored for it, and cannot be switched. A place
  // that is being read anew keeps its last known position but is disabled, because a change has to
  // name a current version.
  const stateOf = (id: string, isUnavailable: boolean) => ({
    on: !isUnavailable && scopes.on(id, scope),
    busy: scopes.busy === id,
    disabled: isUnavailable || !scopes.ready(scope),
    // The promise is dropped because the outcome comes back through the hook: `busy` during the
    // change, `failed` after it.
    onChange: (on: boolean) => void scopes.change({ id }, scope, on),
  });
  // The label is tied to the heading only where there is one; otherwise it would point to an id
  // that is not on the page.
  return (
    <section aria-labelledby={heading && titleId} className="flex flex-col gap-space-12">
      <div className="flex flex-col gap-space-4">
        {heading && (
          <h2 id={titleId} className="font-strong text-subheading">
            {heading}
          </h2>
        )}
        <p className="text-pretty text-secondary text-small">{body}</p>
      </div>
      <SwitchList label={text("connectors.title")}>
        {builtIns.map(({ id, key }) => {
          // Just this one tool depends on the AI app having a browser; the other built-ins stay
          // available.
          const isUnavailable = key === "claude-in-chrome" && hasNoBrowser;
          const name = browserToolName(key, text);
          return (
            <SwitchRow
              key={id}
              icon={<BrowserToolIcon kind={key} />}
              name={name}
              state={stateOf(id, isUnavailable)}
            >
              <ConnectorRowTitle kind={key} name={<ConnectorNameLink id={id} name={name} />}>
                {isUnavailable && engine && (
                  <span className="text-caption text-secondary">
                    {text("connectors.builtIn.unavailable", { app: aiAppName(engine) })}
                  </span>
                )}
              </ConnectorRowTitle>
            </SwitchRow>
          );
        })}
        {rows.map((row) => {
          const { id, definition } = row.entry;
          // Never unavailable in the sense of the built-ins, so the stored position stays visible.
          // Where the status could not be read, the switch is disabled further down but still
          // shows whether the connector is on.
          const state = stateOf(id, false);
          return (
            <SwitchRow
              key={id}
              icon={<ConnectorIcon definition={definition} />}
              name={connectorName(row, text)}
              state={{ ...state, disabled: state.disabled || row.statusUnavailable === true }}
            >
              <ConnectorRowState row={row} setupClient={client} />
            </SwitchRow>
          );
        })}
      </SwitchList>
      <RetryFailedLine failed={scopes.failed} />
      <div>
        <NavLink href={SETTINGS_HASH} track="connectors.manage" className={LINK_BUTTON_CLASSES}>
          {text("connectors.manage")}
        </NavLink>
      </div>
    </section>
  );
}
