import { type ReactNode, useId, useRef } from "react";
import { useI18n } from "../i18n/use-i18n";
import { SESSION_STATUS_STATES } from "../needs-you/status-badges";
import { Button } from "../ui/button";
import { CloseButton } from "../ui/close-button";
import { DIALOG_TITLE_CLASSES, DialogFrame } from "../ui/dialog";
import { SearchField } from "../ui/field";
import { focusableElements } from "../ui/focus";
import { useKeptFocus } from "../ui/kept-focus";
import { SegmentedControl } from "../ui/segmented";
import { Select } from "../ui/select";
import {
  ACTIVITY_STATES,
  type ActivityState,
  type ActivityTableModel,
  activityStateKey,
  type Named,
  parseActivityState,
} from "./model";

/** What the person looks for. */
export interface ActivityChoice {
  readonly query: string;
  readonly projectId: string | null;
  readonly coworkerId: string | null;
  readonly state: ActivityState | null;
}

export const NO_CHOICE: ActivityChoice = { query: "", projectId: null, coworkerId: null, state: null };

export const chosenFilters = ({ projectId, coworkerId, state }: ActivityChoice): number =>
  [projectId, coworkerId, state].filter((chosen) => chosen !== null).length;

interface ActivityFilterProps {
  readonly choice: ActivityChoice;
  readonly onChange: (change: Partial<ActivityChoice>) => void;
  readonly options: Pick<ActivityTableModel, "projects" | "coworkers" | "unarchive">;
  readonly phone: boolean;
  readonly filtered: boolean;
}

interface NamedSelectProps {
  readonly about: "project" | "agent";
  readonly all: "activity.filter.allProjects" | "activity.filter.allAgents";
  readonly value: string | null;
  readonly options: readonly Named[];
  readonly onChange: (id: string | null) => void;
  readonly className: string;
}

function NamedSelect({ about, all, value, options, onChange, className }: NamedSelectProps) {
  const { text } = useI18n();
  const key = `activity.filter.${about}` as const;
  return (
    <Select
      label={text(key)}
      track={key}
      value={value ?? ""}
      onChange={(id) => onChange(id || null)}
      availableReadOnly
      className={className}
    >
      <option value="">{text(all)}</option>
      {options.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </Select>
  );
}

export function ActivityFilters({ choice, onChange, options, phone, filtered }: ActivityFilterProps) {
  const { text } = useI18n();
  const isArchivedScope = phone && options.unarchive;
  const width = phone ? "w-full" : "phone:w-full";
  // Names may be long: it is as wide as the one that is chosen.
  const namedWidth = phone ? "w-full" : "max-w-aside *:field-sizing-content phone:w-full phone:max-w-none";
  return (
    <>
      <NamedSelect
        about="project"
        all="activity.filter.allProjects"
        value={choice.projectId}
        options={options.projects}
        onChange={(projectId) => onChange({ projectId })}
        className={namedWidth}
      />
      <NamedSelect
        about="agent"
        all="activity.filter.allAgents"
        value={choice.coworkerId}
        options={options.coworkers}
        onChange={(coworkerId) => onChange({ coworkerId })}
        className={namedWidth}
      />
      {!isArchivedScope && (
        <Select
          label={text("activity.filter.state")}
          track="activity.filter.state"
          reportValue
          value={choice.state ?? ""}
          onChange={(state) => onChange({ state: parseActivityState(state) })}
          availableReadOnly
          className={width}
        >
          <option value="">{text("activity.filter.allStates")}</option>
          {(phone ? SESSION_STATUS_STATES : ACTIVITY_STATES).map((state) => (
            <option key={state} value={state}>
              {text(activityStateKey(state))}
            </option>
          ))}
        </Select>
      )}
      {filtered && (
        <Button
          variant="ghost"
          track="activity.filter.clear"
          onClick={() => onChange({ ...NO_CHOICE, state: isArchivedScope ? "archived" : null })}
        >
          {text("activity.filter.clear")}
        </Button>
      )}
    </>
  );
}

export function ActivitySearchField({ choice, onChange, phone, filtered }: ActivityFilterProps) {
  const { text } = useI18n();
  const place = useRef<HTMLSpanElement>(null);
  // The button that clears the filters goes with them.
  useKeptFocus(filtered, () => focusableElements(place.current)[0]);
  return (
    <span ref={place} className={phone ? "flex" : "flex min-w-aside flex-1 phone:min-w-full"}>
      <SearchField
        label={text("activity.search.placeholder")}
        value={choice.query}
        onChange={(query) => onChange({ query })}
        clearOnEscape
        full
      />
    </span>
  );
}

interface FilterPanelProps extends ActivityFilterProps {
  readonly onClose: () => void;
}

const SCOPES = ["chats", "archived"] as const;

/** On a phone all that narrows the list stands in a panel of its own. */
export function ActivityFilterPanel({ onClose, ...filters }: FilterPanelProps): ReactNode {
  const { text } = useI18n();
  const titleId = useId();
  const title = useRef<HTMLHeadingElement>(null);
  const { options, onChange } = filters;
  return (
    <DialogFrame labelledBy={titleId} initialFocus={title} onCancel={onClose} placement="right" gap="16">
      <div className="flex items-center justify-between gap-space-16">
        <h2 id={titleId} ref={title} tabIndex={-1} className={`outline-none ${DIALOG_TITLE_CLASSES}`}>
          {text("activity.filter.panel")}
        </h2>
        <CloseButton onClick={onClose} />
      </div>
      <ActivitySearchField {...filters} />
      <SegmentedControl
        label={text("activity.scope.label")}
        options={SCOPES.map((scope) => ({ value: scope, label: text(`activity.scope.${scope}`) }))}
        value={options.unarchive ? "archived" : "chats"}
        onChange={(scope) => onChange({ state: scope === "archived" ? "archived" : null })}
        full
      />
      <ActivityFilters {...filters} />
    </DialogFrame>
  );
}
