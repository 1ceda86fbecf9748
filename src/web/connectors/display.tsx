import type { ConnectorBuiltIn, ConnectorEntry } from "@mivo/shared/connectors/store";
import type { ReactNode } from "react";
import { featureOff } from "../device/bridge";
import { useI18n } from "../i18n/use-i18n";
import { connectorSettingsRoute } from "../router/hashes";
import { StatusBadge } from "../ui/badge";
import { AlertLine } from "../ui/dialog";
import { Icon } from "../ui/icon";
import { IconTile } from "../ui/icon-tile";
import { NavLink } from "../ui/nav-link";
import { type ConnectorClient, useRegistryAvatar } from "./client";

type Definition = Pick<ConnectorEntry["definition"], "transport" | "registry_id">;

export const ConnectorIcon = ({ definition }: { readonly definition: Definition }) => (
  <IconTile icon={definition.transport.type === "stdio" ? "monitor" : "link"} />
);

interface ConnectorAvatarProps {
  readonly client: ConnectorClient | null;
  readonly definition: Definition;
}

/** The picture that the catalog has of the app, or else how the connector is reached. */
export function ConnectorAvatar({ client, definition }: ConnectorAvatarProps) {
  const avatar = useRegistryAvatar(client, definition.registry_id);
  if (avatar === null) return <ConnectorIcon definition={definition} />;
  return <img src={avatar} alt="" className="size-tile shrink-0 rounded-sm bg-raised object-contain" />;
}

export const BrowserToolIcon = ({ kind }: { readonly kind: ConnectorBuiltIn["key"] }) => (
  <IconTile icon={kind === "cua-driver" ? "monitor" : "globe"} />
);

interface ConnectorNameLinkProps {
  readonly id: string;
  readonly name: string;
}

/** The name in a list, which leads to all that can be done with the connector. */
export const ConnectorNameLink = ({ id, name }: ConnectorNameLinkProps) => (
  <NavLink
    href={connectorSettingsRoute(id)}
    track="connectors.title"
    className="wrap-anywhere min-w-0 max-w-full self-start rounded-sm font-semibold underline-offset-2 hover:underline"
  >
    {name}
  </NavLink>
);

interface ConnectorRowTitleProps {
  readonly kind: ConnectorBuiltIn["key"];
  /** Without a name, only what is said about the tool. */
  readonly name?: ReactNode;
  readonly children?: ReactNode;
}

/** What a list says about a tool that is built in. */
export function ConnectorRowTitle({ kind, name, children }: ConnectorRowTitleProps) {
  const { text } = useI18n();
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-space-2">
      <div className="flex flex-wrap items-center gap-x-space-8 gap-y-space-4">
        {name && <span className="wrap-anywhere min-w-0 font-semibold">{name}</span>}
        <StatusBadge label={text("connectors.builtIn.badge")} tone="neutral" dot={false} />
      </div>
      <span className="text-caption text-secondary">
        {text(kind === "cua-driver" ? "connectors.builtIn.computer" : "connectors.builtIn.chrome")}
      </span>
      {children}
    </div>
  );
}

/** Says that a connector runs on the Runtime's computer, which need not be the one with this page. */
export function LocalConnectorNote() {
  const { text } = useI18n();
  return (
    <span className="inline-flex items-center gap-space-6 text-caption text-secondary">
      <Icon name="monitor" size={14} />
      {text(featureOff("localHost") ? "connectors.row.localWeb" : "connectors.row.local")}
    </span>
  );
}

/** Stands below switches of which the last one could not be changed. */
export function RetryFailedLine({ failed }: { readonly failed: boolean }) {
  const { text } = useI18n();
  return failed ? <AlertLine>{text("chat.continuation.retry")}</AlertLine> : null;
}
