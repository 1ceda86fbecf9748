import { isSetupBusy, type RegistrySetupStatus } from "@mivo/shared/connectors/setup";
import type { ReactNode } from "react";
import { featureOff } from "../device/bridge";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { Icon } from "../ui/icon";
import type { ConnectorClient } from "./client";
import { ConnectorNameLink } from "./display";
import { connectorName } from "./names";
import type { ConnectorRow } from "./rows";
import { connectorSetupFailureKey, useConnectorSetup } from "./setup";

interface RowState {
  readonly isProblem: boolean;
  /** The text of the catalog, unless the chat has one of its own. */
  readonly key: MessageKey | "leftOut";
}

/** The one thing to say about a connector: what keeps it from working comes first. */
export function connectorRowState(
  { entry, keys, missingAddress, signIn, statusUnavailable }: ConnectorRow,
  setup?: RegistrySetupStatus,
  isLeftOut = false,
): RowState | null {
  const problem = (key: RowState["key"]) => ({ isProblem: true, key });
  const note = (key: MessageKey) => ({ isProblem: false, key });
  if (missingAddress || Object.values(keys).includes(false)) return problem("connectors.row.keyMissing");
  if (signIn === "expired") return problem("connectors.row.signInExpired");
  if (isLeftOut) return problem("leftOut");
  if (setup?.state === "setup_failed") return problem(connectorSetupFailureKey(setup.failure.cause));
  if (isSetupBusy(setup)) return note("connectors.setup.working");
  if (statusUnavailable) return note("connectors.row.statusUnavailable");
  if (entry.definition.transport.type !== "stdio") return null;
  return note(featureOff("localHost") ? "connectors.row.localWeb" : "connectors.row.local");
}

interface ConnectorRowStateProps {
  readonly row: ConnectorRow;
  /** Why the chat that the row belongs to had to go without it. */
  readonly leftOut?: string | null;
  readonly setupClient?: ConnectorClient | null;
  readonly children?: ReactNode;
}

/** The name of a connector in a list, and what there is to say about it. */
export function ConnectorRowState({ row, leftOut, setupClient, children }: ConnectorRowStateProps) {
  const { text } = useI18n();
  const { id, definition } = row.entry;
  const setup = useConnectorSetup(setupClient, definition.registry_package && id);
  const state = connectorRowState(row, setup, Boolean(leftOut));
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-space-2">
      <ConnectorNameLink id={id} name={connectorName(row, text)} />
      {state && (
        <span className={`flex gap-space-6 text-small ${state.isProblem ? "text-danger" : "text-secondary"}`}>
          {state.isProblem && (
            <span className="flex h-lh items-center">
              <Icon name="circle-alert" size={14} />
            </span>
          )}
          <span className="wrap-anywhere min-w-0">{state.key === "leftOut" ? leftOut : text(state.key)}</span>
        </span>
      )}
      {children}
    </div>
  );
}
