/*
 * Lets a person set the effort, context size and fast mode of a model, and shows what the Runtime
 * refused. Effort and context are collected and sent together on saving, and only where they
 * differ from the start, while the fast switch saves at once. Both ways go through `save`, which
 * keeps the last refusal with the values that were tried. From that pair the dialog works out
 * under which field the message stands.
 */
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { ModelInfo } from "@mivo/shared/runtime/protocol/harness";
import {
  type EffortLevel,
  EffortLevelSchema,
  type ModelOptions,
} from "@mivo/shared/runtime/protocol/model-options";
import { useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { navigate } from "../router/router";
import { BaseButton, Button, LINK_BUTTON_CLASSES } from "../ui/button";
import { AlertLine, HeadedDialog, SaveActions } from "../ui/dialog";
import { Field } from "../ui/field";
import { Switch } from "../ui/switch";
import { aiAppName } from "./apps/names";
import { MODEL_SEPARATOR } from "./models/label";
import { type RefusedOption, refusedOptions } from "./refused-options";

/** What the person has changed; an emptied field changes nothing. */
function optionChanges(
  before: { readonly effort: string; readonly context: string },
  now: { readonly effort: string; readonly context: string },
): ModelOptions {
  // An unchanged level is left out, and so is one that the schema doesn't accept.
  const effort = now.effort === before.effort ? undefined : EffortLevelSchema.safeParse(now.effort).data;
  // The empty string has to be ruled out, because `Number("")` is 0 and would be sent as a size. A
  // choice of "200000" is sent as the number 200000.
  const hasContext = now.context !== before.context && now.context !== "";
  return {
    ...(effort && { effort_level: effort }),
    ...(hasContext && { context_size: Number(now.context) }),
  };
}

/** Cursor lists a model once for each way to run it, and then has nothing left to set. */
const isFixed = (engine: string, model: ModelInfo | null) =>
  engine === "cursor" && model?.id.includes("[") === true;

/** Takes the changes, or gives what refused them. */
export type SaveOptions = (changes: ModelOptions) => Promise<RuntimeErrorData | null> | null;

interface AdvancedEngineDialogProps {
  readonly engine: string;
  /** Null where Mivo chooses it. */
  readonly model: ModelInfo | null;
  readonly value: ModelOptions;
  /** What refused the value before the person came here. */
  readonly failure?: RuntimeErrorData | null;
  /**
   * Null, given at once or by the promise, counts as taken; an error keeps the dialog open.
   */
  readonly onSave: SaveOptions;
  readonly onClose: () => void;
}

export function AdvancedEngineDialog(props: AdvancedEngineDialogProps) {
  const { engine, model, value, failure = null, onSave, onClose } = props;
  const { text, formatNumber } = useI18n();
  const app = aiAppName(engine);
  const fixed = isFixed(engine, model);
  // The saved value comes first, then the model's default, then an empty string for neither.
  // Changes are measured against this, so leaving a default as it stands doesn't store it as a
  // choice.
  const before = {
    effort: value.effort_level ?? model?.default_effort_level ?? "",
    context: String(value.context_size ?? model?.default_context_size ?? ""),
  };
  const [chosen, setChosen] = useState(before);
  const [isFast, setIsFast] = useState(value.fast === true);
  const [isSaving, setIsSaving] = useState(false);
  // A refusal from before the dialog opened is paired with the saved value, as that is what was
  // refused. Without one this stays null.
  const [refusal, setRefusal] = useState(failure && { error: failure, tried: value });
  const close = () => {
    // Cancelling or closing the dialog does nothing while a save is under way, so its answer can
    // still be shown.
    if (!isSaving) onClose();
  };
  const levels = model?.supported_effort_levels ?? [];
  const sizes = model?.supported_context_sizes ?? [];
  // Without a model both lists are empty, so the dialog then offers only a close button, as it
  // does for a fixed model.
  const canSave = !fixed && levels.length + sizes.length > 0;

  const optionsOf = (
    values: readonly string[],
    usual: string | undefined,
    current: string,
    name: (value: string) => string,
  ) => {
    // Marks the app's default among the choices. A fixed model has nothing to choose, so its value
    // stands unmarked.
    const label = (each: string) =>
      each === usual && !fixed ? text("chat.advanced.defaultValue", { value: name(each), app }) : name(each);
    const unset = { value: "", label: text("chat.advanced.appDefault", { app }) };
    // What was refused may be none of them.
    const all = current === "" || values.includes(current) ? values : [...values, current];
    const known = all.map((each) => ({ value: each, label: label(each) }));
    // The empty choice appears only where neither a default nor a saved value exists. With levels
    // "low" and "high" and no default, the list is the empty choice, "low", "high"; with "high" as
    // default it is just the two.
    return usual === undefined && current === "" ? [unset, ...known] : known;
  };
  // The single entry of both fields while no model is chosen; they are disabled then.
  const automatic = [{ value: "", label: text("chat.advanced.auto") }];

  const levelName = (level: string) => text(`chat.advanced.${level as EffortLevel}`);
  // A missing size, 0 or NaN comes back as it is instead of as text, so callers can fall back on
  // the raw value or on a general message.
  const sizeName = (size: number | undefined) =>
    size && text("chat.advanced.tokens", { count: formatNumber(size) });

  /** Says whether the changes were taken. */
  async function save(changes: ModelOptions): Promise<boolean> {
    setIsSaving(true);
    const error = await onSave(changes);
    setIsSaving(false);
    // A save that was taken sets this to null and so clears an earlier refusal.
    setRefusal(error && { error, tried: changes });
    return error === null;
  }
  async function saveChosen() {
    const changes = optionChanges(before, chosen);
    // With nothing changed the dialog closes without a request. After a refusal it stays open with
    // the choices kept.
    if (Object.keys(changes).length === 0 || (await save(changes))) onClose();
  }
  async function saveFast(next: boolean) {
    // The switch moves before the answer is there, and goes back if the change is refused.
    setIsFast(next);
    if (!(await save({ fast: next }))) setIsFast(!next);
  }

  // Names come from the values that were tried, so the message stays right when the person has
  // since picked something else.
  const names: Readonly<Record<RefusedOption, (tried: ModelOptions) => string | number | undefined>> = {
    effort_level: (tried) => tried.effort_level && levelName(tried.effort_level),
    context_size: (tried) => sizeName(tried.context_size),
    fast: () => text("chat.engineMenu.fast"),
  };
  /** Stands below what was refused, or below the first thing that was to change where nobody can tell. */
  function refusalOf(option: RefusedOption): string | null {
    if (!refusal) return null;
    const { error, tried } = refusal;
    // Options named by the error come first, then the keys that were tried. If an error names none
    // and both effort and context were sent, the message stands below effort, which
    // `optionChanges` puts first.
    const [refused] = [...refusedOptions(error), ...Object.keys(tried)];
    if (refused !== option) return null;
    const name = names[option](tried);
    // Only invalid parameters with a value that can be named are put down to the app; anything
    // else reads as a failed save.
    return error.code === "invalid_params" && name
      ? text("chat.advanced.refused", { app, value: name })
      : text("settings.saveFailed");
  }
  // Shown on a line of its own below the switch, where the two selects take their refusal as a
  // property.
  const fastRefusal = refusalOf("fast");

  return (
    <HeadedDialog
      title={text("chat.advanced.title")}
      onClose={close}
      actions={
        canSave ? (
          <SaveActions isSaving={isSaving} onCancel={close} onSave={() => void saveChosen()} />
        ) : (
          <Button variant="secondary" track="common.close" onClick={onClose}>
            {text("common.close")}
          </Button>
        )
      }
    >
      <p className="wrap-anywhere text-secondary">
        {model ? app + MODEL_SEPARATOR + (model.name || model.id) : text("chat.advanced.autoName")}
      </p>
      {(!model || levels.length > 0) && (
        <Field
          kind="select"
          label={text("chat.advanced.effort")}
          track="chat.advanced.effort"
          value={chosen.effort}
          disabled={!model || fixed || isSaving}
          error={refusalOf("effort_level")}
          errorRole="alert"
          options={
            model ? optionsOf(levels, model.default_effort_level, before.effort, levelName) : automatic
          }
          onChange={(effort) => setChosen({ ...chosen, effort })}
        />
      )}
      {model?.supports_fast && (
        <Switch
          label={text("chat.engineMenu.fast")}
          track="chat.engineMenu.fast"
          description={text(
            engine === "claude" ? "chat.engineMenu.fastHelpClaude" : "chat.engineMenu.fastHelp",
          )}
          checked={isFast}
          busy={isSaving}
          onChange={(fast) => void saveFast(fast)}
        />
      )}
      {fastRefusal && <AlertLine>{fastRefusal}</AlertLine>}
      {(!model || sizes.length > 0) && (
        <Field
          kind="select"
          label={text("chat.advanced.context")}
          track="chat.advanced.context"
          value={chosen.context}
          disabled={!model || fixed || isSaving}
          error={refusalOf("context_size")}
          errorRole="alert"
          options={
            model
              ? optionsOf(
                  sizes.map(String),
                  model.default_context_size === undefined ? undefined : String(model.default_context_size),
                  before.context,
                  (size) => sizeName(Number(size)) || size,
                )
              : automatic
          }
          onChange={(context) => setChosen({ ...chosen, context })}
        />
      )}
      <BaseButton
        track="chat.advanced.settings"
        className={`self-start ${LINK_BUTTON_CLASSES}`}
        onClick={() => {
          // Closes directly instead of through `close`, so a running save doesn't hold the person
          // back from the settings.
          onClose();
          navigate("#/settings/engines");
        }}
      >
        {text("chat.advanced.settings")}
      </BaseButton>
    </HeadedDialog>
  );
}
