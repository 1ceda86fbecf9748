/*
 * Builds a menu for picking an AI app together with one of its models. Each group goes through
 * menuRows, which decides what the app offers and returns null to drop it; EngineMenu turns the
 * rows that remain into entries that report their app id and model id through onChoose. The
 * current choice comes in through the props and is not stored here. Apps without models can also
 * get a notice below the lists once reading their models has taken long.
 */
import type { ModelInfo } from "@mivo/shared/runtime/protocol/harness";
import type { ReactNode } from "react";
import { featureOff } from "../device/bridge";
import type { I18n } from "../i18n/use-i18n";
import { useI18n } from "../i18n/use-i18n";
import { navigate } from "../router/router";
import { currentRuntime } from "../stores/current-runtime";
import { StatusBadge } from "../ui/badge";
import { Icon } from "../ui/icon";
import { type MenuEntry, MenuItems, MenuSeparator } from "../ui/menu-items";
import { useWaitedLong } from "../ui/waits";
import { aiAppName } from "./apps/names";
import { useLookAtMissingEngines } from "./apps/watch";
import { EngineIcon } from "./list/icon";
import { type ModelRead, useModelReads } from "./models/reads";

/** An AI app with what it offers. */
export interface EngineGroup {
  readonly id: string;
  readonly outOfQuota: boolean;
  /**
   * Empty while no models are known, which menuRows keeps apart from all of them being switched
   * off.
   */
  readonly models: readonly ModelInfo[];
  /** The models that the person switched off. */
  readonly disabledModels?: readonly string[] | undefined;
  /**
   * Null where no default is known; the default row then stays, as nothing shows that its model is
   * switched off.
   */
  readonly defaultModel: string | null;
}

/** An AI app and its model; "" leaves the choice to Mivo or to the app. */
export interface EngineChoice {
  readonly engine: string;
  readonly model: string;
  /** Mivo chooses the model, because the wanted one cannot run. */
  readonly automaticModel?: boolean;
}

interface EngineMenuProps extends EngineChoice {
  readonly engines: readonly EngineGroup[];
  /** The chat's own, if it has begun. */
  readonly sessionId?: string;
  /**
   * Asked for each row, with an empty model for the default one, but only while onChoose is there.
   */
  readonly disabled?: (engine: string, model: string) => boolean;
  /** Missing while nothing can be chosen. */
  readonly onChoose?: ((engine: string, model: string) => void) | undefined;
  readonly onChosen: () => void;
  /** More rows behind the models. */
  readonly children?: ReactNode;
}

interface EngineRow {
  readonly model: string;
  readonly label: string;
  readonly isLowTier: boolean;
}

/** What can be chosen of an AI app; null where the person switched everything off. */
export function menuRows(
  { id, models, disabledModels = [], defaultModel }: EngineGroup,
  { engine, model, automaticModel = false }: EngineChoice,
  text: I18n["text"],
): readonly EngineRow[] | null {
  const offered = models.filter((one) => !disabledModels.includes(one.id));
  // An empty name falls back to the id as well, as does a model that is no longer listed.
  const nameOf = (id: string) => models.find((one) => one.id === id)?.name || id;
  // With a and b listed and both switched off, the app drops out. With nothing listed it stays,
  // since that only means its models are not known.
  if (models.length > 0 && offered.length === 0) return null;
  const rows = offered.map((one) => ({
    model: one.id,
    label: nameOf(one.id),
    isLowTier: one.tier === "low",
  }));
  // The flag speaks of the current choice, so it must not rename the default row of the other
  // apps.
  const isAutomatic = engine === id && automaticModel;
  const usual = {
    model: "",
    label: text(isAutomatic ? "engines.field.automatic" : "engines.modelDefault"),
    isLowTier: false,
  };
  // Keeps the current model visible after it was switched off or left the list. With a and b
  // listed, b switched off and b chosen, the rows are the default, a and then b under its own
  // name, so the menu still has a row to check.
  const isGone = engine === id && model !== "" && !offered.some((one) => one.id === model);
  // The default row goes when the model behind it is switched off, as choosing it would name that
  // model by a detour.
  return [
    ...(defaultModel !== null && disabledModels.includes(defaultModel) ? [] : [usual]),
    ...rows,
    ...(isGone ? [{ model, label: nameOf(model), isLowTier: false }] : []),
  ];
}

/** The models of each AI app, in a menu. */
export function EngineMenu(props: EngineMenuProps) {
  // What is left in choice is engine, model and automaticModel, so a new prop that is not taken
  // out here ends up in it.
  const { engines, sessionId, disabled, onChoose, onChosen, children, ...choice } = props;
  const { text } = useI18n();
  useLookAtMissingEngines();
  const groups = engines.flatMap((group) => {
    const rows = menuRows(group, choice, text);
    return rows ? [{ group, rows }] : [];
  });
  // The index counts only apps that kept rows, so the first one shown never gets a separator above
  // it, even if an earlier app was dropped.
  const lists = groups.map(({ group: { id, outOfQuota }, rows }, index) => {
    const quota = outOfQuota ? text("chat.engineMenu.outOfQuota") : undefined;
    const items = rows.map(({ model, label, isLowTier }): MenuEntry => {
      const isDisabled = !onChoose || disabled?.(id, model) === true;
      return {
        id: model,
        label,
        track: "chat.engineChip.dialog",
        compact: true,
        checked: choice.engine === id && choice.model === model,
        disabled: isDisabled,
        ...(quota !== undefined && !isDisabled && { mutedDescription: quota }),
        ...(isLowTier && { badge: text("chat.engineMenu.lowTier"), badgeTone: "neutral" }),
        onSelect: () => onChoose?.(id, model),
      };
    });
    return (
      <div key={id} role="presentation">
        {index > 0 && <MenuSeparator />}
        <p
          aria-hidden="true"
          className="flex items-center gap-space-8 px-space-8 py-space-6 font-semibold text-small"
        >
          <EngineIcon engine={id} size={16} />
          {aiAppName(id)}
          {quota && <StatusBadge tone="neutral" dot={false} label={quota} />}
        </p>
        <MenuItems items={items} caption={aiAppName(id)} onSelected={onChosen} />
      </div>
    );
  });
  return (
    <>
      {lists}
      <EngineSlowStartNotices engines={engines} sessionId={sessionId} />
      {children}
      {!featureOff("engineSettings") && (
        <>
          <MenuSeparator />
          <ManageEnginesItem onSelected={onChosen} />
        </>
      )}
    </>
  );
}

function ManageEnginesItem({ onSelected }: { readonly onSelected: () => void }) {
  const { text } = useI18n();
  const item: MenuEntry = {
    label: text("chat.engineMenu.manage"),
    track: "chat.engineMenu.manage",
    icon: "cpu",
    compact: true,
    availableReadOnly: true,
    onSelect: () => navigate("#/settings/engines"),
  };
  return <MenuItems items={[item]} onSelected={onSelected} />;
}

/** Says of each AI app without models that it has been starting for long. */
function EngineSlowStartNotices({ engines, sessionId }: Pick<EngineMenuProps, "engines" | "sessionId">) {
  const client = currentRuntime();
  // Reads of another Runtime client do not count. One without a session concerns every chat, one
  // with a session only that chat; where no sessionId is given, only the first kind is left.
  const reads = useModelReads().filter(
    (read) => read.client === client && (read.sessionId === undefined || read.sessionId === sessionId),
  );
  return engines
    .filter(({ models }) => models.length === 0)
    .map(({ id }) => {
      const read = reads.find((each) => each.id === id);
      return read && <SlowStartNotice key={id} read={read} />;
    });
}

/**
 * A component of its own because useWaitedLong is a hook and the number of reads changes between
 * renders.
 */
function SlowStartNotice({ read }: { readonly read: ModelRead }) {
  const { text } = useI18n();
  if (!useWaitedLong(read)) return null;
  return (
    <p
      role="status"
      className="flex items-center gap-space-6 px-space-8 py-space-6 text-caption text-secondary"
    >
      <Icon name="loader" size={12} className="animate-spin" />
      {text("engines.discovery.slowStart", { app: aiAppName(read.id) })}
    </p>
  );
}
