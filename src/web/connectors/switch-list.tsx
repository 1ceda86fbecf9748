import type { ReactNode } from "react";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { Switch } from "../ui/switch";

interface SwitchListProps {
  readonly label: string;
  readonly children: ReactNode;
}

export const SwitchList = ({ label, children }: SwitchListProps) => (
  <ul aria-label={label} className={`@container ${LIST_CARD_CLASSES}`}>
    {children}
  </ul>
);

interface SwitchRowProps {
  readonly icon: ReactNode;
  /** Names the switch. */
  readonly name: string;
  /** Null where the connector is not switched here. */
  readonly state: {
    readonly on: boolean;
    readonly busy: boolean;
    readonly disabled: boolean;
    readonly onChange: (on: boolean) => void;
  } | null;
  readonly children: ReactNode;
}

/** One connector in a list in which it can be turned on and off. */
export const SwitchRow = ({ icon, name, state, children }: SwitchRowProps) => (
  <li className="flex items-start gap-space-12 px-space-14 py-space-12">
    {/* Beside a chat the words need its room. */}
    <span className="@max-[300px]:hidden">{icon}</span>
    {children}
    {state && (
      <span className="flex h-tile items-center">
        <Switch
          inline
          label={name}
          track="connectors.title"
          checked={state.on}
          busy={state.busy}
          disabled={state.disabled}
          onChange={state.onChange}
        />
      </span>
    )}
  </li>
);
