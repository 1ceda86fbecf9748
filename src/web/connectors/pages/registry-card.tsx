/*
 * Draws one entry of the connector catalog as a card: name, publisher and description on top, then
 * what the person needs beforehand, then either a button to add it or the state that the caller
 * passes in. The publisher part also works on its own, in a plainer form without the name. No
 * state is kept here, and adding is left to the caller's callback.
 */
import type { RegistryEntry } from "@mivo/shared/connectors/registry";
import { type ReactNode, useId } from "react";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { Avatar } from "../../ui/avatar";
import { Button } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { initialOf } from "../../ui/page-classes";
import { LocalConnectorNote } from "../display";

interface RegistryPublisherProps {
  readonly entry: RegistryEntry;
  /** Id of the entry's name, which a card shows as its heading. */
  readonly headingId?: string;
  /** Another part of the dialog names the publisher. */
  readonly hidePublisher?: boolean;
}

/** Who offers a connector, and what it is for. */
export function RegistryPublisher({ entry, headingId, hidePublisher = false }: RegistryPublisherProps) {
  const { text } = useI18n();
  const { name, description, publisher, avatar } = entry;
  // The heading id doubles as the switch for the card's form: with it come the name as a heading,
  // a description cut to three lines and alignment at the top.
  const isCard = headingId !== undefined;
  // False for an empty description, which React draws as nothing. It is built ahead because it
  // goes beside the avatar when the publisher is hidden, and below it otherwise.
  const about = description !== "" && (
    <p
      className={`wrap-anywhere min-w-0 whitespace-pre-line text-pretty text-secondary text-small ${isCard ? "line-clamp-3" : ""}`}
    >
      {description}
    </p>
  );
  return (
    <div className="flex flex-col gap-space-10">
      <div className={`flex gap-space-12 ${isCard ? "items-start" : "items-center"}`}>
        <Avatar size="card" initial={initialOf(publisher.name)} picture={avatar} />
        {hidePublisher ? (
          about
        ) : (
          <div className="flex min-w-0 flex-1 flex-col gap-space-2">
            {isCard && (
              <h2 id={headingId} title={name} className="wrap-anywhere line-clamp-2 font-semibold">
                {name}
              </h2>
            )}
            <p className="wrap-anywhere text-caption text-secondary">
              {publisher.kind === "github"
                ? text("connectors.publisher.github", { owner: publisher.name })
                : text("connectors.publisher.from", { publisher: publisher.name })}
            </p>
          </div>
        )}
      </div>
      {!hidePublisher && about}
    </div>
  );
}

/** What the person must have at hand before they add the entry. */
function registryNeed({ transport, needs_key }: RegistryEntry): MessageKey | null {
  // Holds for a hosted entry that needs an address and has no secret header. With a secret header,
  // needs_key alone decides, so an entry that needs both an address and a key mentions just the
  // key.
  const isOwnAddress =
    transport.type !== "stdio" && transport.needs_address && !transport.headers.some(({ secret }) => secret);
  if (isOwnAddress) return "connectors.browse.needsAddress";
  return needs_key ? "connectors.browse.needsKey" : null;
}

interface RegistryCardProps {
  readonly entry: RegistryEntry;
  /** How far the connector is that was made of it, in place of the button. */
  readonly added?: ReactNode;
  /**
   * False disables the button; it changes nothing where "added" takes the button's place.
   */
  readonly canAdd: boolean;
  readonly onAdd: () => void;
}

export function RegistryCard({ entry, added, canAdd, onAdd }: RegistryCardProps) {
  const { text } = useI18n();
  // Shared by the heading and the button's description, since the button's label is the same on
  // every card and doesn't say which entry it adds.
  const headingId = useId();
  const need = registryNeed(entry);
  return (
    <div className="flex h-full flex-col gap-space-12 rounded-lg border border-subtle bg-surface p-space-14">
      <RegistryPublisher entry={entry} headingId={headingId} />
      <div className="mt-auto flex flex-col items-start gap-space-4">
        {need && (
          <span className="inline-flex items-center gap-space-6 text-caption text-secondary">
            <Icon name="key" size={14} />
            {text(need)}
          </span>
        )}
        {entry.transport.type === "stdio" && <LocalConnectorNote />}
      </div>
      {added ? (
        <div className="flex min-h-control-sm items-center">{added}</div>
      ) : (
        <Button
          variant="secondary"
          size="sm"
          track="connectors.browse.add"
          describedBy={headingId}
          disabled={!canAdd}
          onClick={onAdd}
          className="self-start"
        >
          {text("connectors.browse.add")}
        </Button>
      )}
    </div>
  );
}
