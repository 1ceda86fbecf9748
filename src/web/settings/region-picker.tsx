/*
 * Shows a text field that doubles as a searchable list of regions. One state value, the query,
 * says both what was typed and whether the list is open; a second one names the active row, which
 * the arrow keys move while the focus stays in the field. Typing filters the options, and Enter or
 * a click passes the row's value to one save routine, which closes the list first and then locks
 * the field until the save has ended. The system entry is put in front of the matches at rendering
 * and at stepping alike, so both must keep the same order.
 */
import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useMemo, useRef, useState } from "react";
import { keptPer } from "../i18n/formats";
import { useRegionSetting } from "../i18n/region";
import { prepareRegionOptions, type RegionOption, regionLabel, regionOptions } from "../i18n/region-options";
import { useI18n } from "../i18n/use-i18n";
import { saveRegion } from "../stores/region-record";
import { trackUsage } from "../telemetry/usage";
import { ComboboxInput } from "../ui/field";
import { pressedKey } from "../ui/keys";
import { TriggerChevron } from "../ui/menu";
import { useReadOnly } from "../ui/read-only";
import { settingsSaveToast } from "./save-notice";

/** Follows the computer's own region; always on offer, whatever is searched for. */
const SYSTEM = "system";

/** The options whose label or tags hold what was typed. */
export function filterRegions(
  options: readonly RegionOption[],
  query: string,
  locale: string,
): readonly RegionOption[] {
  // Query and options are lowered by the same locale's rules, since some languages lower letters
  // differently. An empty query is contained in every text, so a freshly opened list shows all
  // options.
  const wanted = query.toLocaleLowerCase(locale);
  return options.filter(({ label, tags }) =>
    [label, ...tags].join(" ").toLocaleLowerCase(locale).includes(wanted),
  );
}

/** The entry one step on from the active one, around the ends. */
export function nextRegion(values: readonly string[], active: string, step: 1 | -1): string {
  // Adding the length keeps the sum from going negative, as % would keep the sign. With three
  // values, a step back from index 0 gives (0 - 1 + 3) % 3 = 2, the last, and a step on from index
  // 2 gives 0. An active value that is not in the list counts as -1, so a step on from it lands on
  // the first entry.
  const next = (values.indexOf(active) + step + values.length) % values.length;
  // An empty list makes the index NaN, and the lookup then falls back to the system entry.
  return values[next] ?? SYSTEM;
}

/** The region by which dates, times and numbers are written, from a list that can be searched. */
export function RegionPicker() {
  const { text, locale } = useI18n();
  const { region } = useRegionSetting();
  const readOnly = useReadOnly();
  const listId = useId();
  /** What was typed; null while the list is closed. */
  const [query, setQuery] = useState<string | null>(null);
  const [active, setActive] = useState(SYSTEM);
  const [saving, setSaving] = useState(false);
  // Rebuilt only when the language changes, because the labels depend on it. The current region is
  // passed at each call instead, so choosing another one does not throw the helper away.
  const optionsFor = useMemo(() => keptPer((current: string) => regionOptions(locale, current)), [locale]);
  useEffect(() => prepareRegionOptions(locale), [locale]);

  const isOpen = query !== null;
  const field = useRef<HTMLInputElement>(null);
  // The next letter begins a search, and is not added to the region's name.
  useLayoutEffect(() => {
    // Selects only if the field still has the focus, so closing the list by leaving the field does
    // nothing here.
    if (!isOpen && document.activeElement === field.current) field.current?.select();
  }, [isOpen]);
  // Nothing is filtered while the list is closed.
  const found = isOpen ? filterRegions(optionsFor(region), query, locale) : [];
  const system = { value: SYSTEM, label: text("settings.region.system") };
  const label = region === SYSTEM ? system.label : regionLabel(locale, region);
  const optionId = (value: string) => `${listId}-${value}`;

  const open = (first: string) => {
    // A click into the unfocused field fires focus and then click, and both call this. Without the
    // check for an open list, a click into the field during a search would also wipe what was
    // typed.
    if (saving || isOpen) return;
    setQuery("");
    setActive(first);
  };
  async function choose(value: string) {
    // Closing comes before the check, so picking the region already in use simply closes the list
    // without a save or a usage event.
    setQuery(null);
    if (saving || value === region) return;
    // While this is set the field is read-only and the list cannot be opened, so no second save
    // can overlap the first.
    setSaving(true);
    trackUsage("setting", "settings.region.title");
    const isSaved = await saveRegion(value);
    setSaving(false);
    settingsSaveToast(isSaved);
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const key = pressedKey(event);
    // Tab closes the list but keeps its default action, so the focus moves on as usual, even
    // during a save.
    if (key === "Tab") return setQuery(null);
    const step = key === "ArrowDown" ? 1 : key === "ArrowUp" ? -1 : null;
    // Escape and Enter count only while the list is open. On a closed list they pass through, so
    // Escape can still reach whatever surrounds the picker.
    const isHandled = step !== null || (isOpen && (key === "Escape" || key === "Enter"));
    // During a save the handler goes on for unhandled keys too, so that they are swallowed below
    // and then ignored.
    if (!saving && !isHandled) return;
    event.preventDefault();
    event.stopPropagation();
    if (saving) return;
    // On a closed list an arrow key only opens it, with the system entry active; stepping begins
    // with the next press.
    if (key === "Escape") setQuery(null);
    else if (key === "Enter") void choose(active);
    else if (!isOpen) open(SYSTEM);
    else if (step) setActive(nextRegion([SYSTEM, ...found.map(({ value }) => value)], active, step));
  };

  return (
    <div className="relative flex w-aside max-w-full items-center">
      <ComboboxInput
        ref={field}
        track="settings.region.title"
        aria-label={text("settings.region.title")}
        aria-expanded={isOpen}
        aria-controls={isOpen ? listId : undefined}
        aria-activedescendant={isOpen ? optionId(active) : undefined}
        aria-disabled={saving || undefined}
        disabled={readOnly}
        readOnly={saving}
        value={query ?? label}
        placeholder={label}
        title={isOpen ? undefined : label}
        onFocus={() => open(region)}
        onClick={() => open(region)}
        onBlur={() => setQuery(null)}
        onChange={({ target: { value } }) => {
          // Any text makes the query non-null, so typing also opens a closed list.
          setQuery(value);
          // The row that was active may have been filtered out. The system entry is in every list,
          // so aria-activedescendant keeps pointing at a row that exists, and one ArrowDown
          // reaches the first match.
          setActive(SYSTEM);
        }}
        onKeyDown={onKeyDown}
        className="h-control w-full min-w-0 truncate rounded-md border border-transparent bg-raised pr-space-32 pl-space-12 text-primary text-small transition-colors duration-(--duration-fast) ease-out placeholder:text-secondary enabled:hover:border-strong disabled:cursor-not-allowed disabled:opacity-50 aria-disabled:opacity-50 pointer-coarse:h-control-lg pointer-coarse:text-field-touch"
      />
      <span className="pointer-events-none absolute right-space-10 flex text-secondary">
        <TriggerChevron iconOnly />
      </span>
      {isOpen && (
        <div
          // At the foot of the window the list would begin below its edge.
          ref={showWhole}
          className="absolute top-full right-0 z-(--z-menu) mt-space-4 w-full rounded-lg border border-strong bg-overlay p-space-4 text-small shadow-overlay"
        >
          <div
            id={listId}
            role="listbox"
            aria-label={text("settings.region.title")}
            className="max-h-aside overflow-y-auto overscroll-contain"
          >
            {[system, ...found].map((option) => (
              <Region
                key={option.value}
                id={optionId(option.value)}
                option={option}
                selected={option.value === region}
                active={option.value === active}
                onChoose={() => void choose(option.value)}
              />
            ))}
          </div>
          {found.length === 0 && (
            <p role="status" className="px-space-10 py-space-8 text-secondary">
              {text("settings.region.empty")}
            </p>
          )}
        </div>
      )}
    </div>
  );
}

/**
 * Kept outside the component so that the ref has a stable identity: React calls it when the list
 * appears and with null when it goes. An inline function would be called, and scroll, at every
 * render.
 */
const showWhole = (list: HTMLElement | null) => list?.scrollIntoView({ block: "nearest" });

interface RegionProps {
  readonly id: string;
  /**
   * The label must end with the suffix, which is cut off and drawn apart so that it never wraps:
   * "abcde" with "de" is shown as "abc" and "de". A missing or empty suffix leaves the label
   * whole.
   */
  readonly option: Pick<RegionOption, "value" | "label" | "suffix">;
  /**
   * The region in use, set in bold and announced as selected. The active row is only where the
   * arrow keys stand, so the two often differ.
   */
  readonly selected: boolean;
  readonly active: boolean;
  readonly onChoose: () => void;
}

function Region({ id, option: { label, suffix }, selected, active, onChoose }: RegionProps) {
  const element = useRef<HTMLDivElement>(null);
  // Brings the active row into view when the arrows move past the visible part; "nearest" leaves a
  // row that is already visible where it is.
  useEffect(() => {
    if (active) element.current?.scrollIntoView({ block: "nearest" });
  }, [active]);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the text field has the focus and takes the keys.
    <div
      ref={element}
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={selected}
      // The focus stays in the text field.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onChoose}
      className={`flex min-h-control cursor-pointer items-center gap-space-4 rounded-md px-space-10 py-space-6 hover:bg-raised ${active ? "bg-raised" : ""} ${selected ? "font-semibold" : ""}`}
    >
      <span className="wrap-anywhere min-w-0">{suffix ? label.slice(0, -suffix.length) : label}</span>
      {suffix && <span className="shrink-0 whitespace-nowrap text-secondary">{suffix}</span>}
    </div>
  );
}
