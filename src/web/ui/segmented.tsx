import type { KeyboardEvent } from "react";
import { BaseButton } from "./button";
import { focusElement } from "./focus";
import { type ChoiceTracking, trackChoice } from "./track-choice";

interface SegmentedControlProps<Value extends string> extends ChoiceTracking {
  readonly label: string;
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  readonly value: Value;
  readonly onChange: (value: Value) => void;
  /** The options are themes, shown by small pictures of the page. */
  readonly previews?: boolean;
  /** Takes the full width, shared equally. */
  readonly full?: boolean;
}

const STEPS: Readonly<Record<string, 1 | -1>> = {
  ArrowRight: 1,
  ArrowDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
};

export function SegmentedControl<Value extends string>(props: SegmentedControlProps<Value>) {
  const { options, value, previews = false, full = false } = props;
  const choose = (next: Value) => {
    trackChoice(props, next);
    props.onChange(next);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    const step = STEPS[event.key];
    const position = options.findIndex((option) => option.value === value);
    if (!step || position === -1) return;
    event.preventDefault();
    const next = (position + step + options.length) % options.length;
    const option = options[next];
    if (!option) return;
    choose(option.value);
    focusElement(event.currentTarget.querySelectorAll("button")[next]);
  };

  const box = previews
    ? "grid w-full grid-cols-3 gap-space-12"
    : `rounded-md border border-subtle bg-surface p-space-2 ${full ? "grid w-full auto-cols-fr grid-flow-col" : "inline-flex max-w-full"}`;
  return (
    <div role="radiogroup" aria-label={props.label} onKeyDown={onKeyDown} className={box}>
      {options.map((option) => {
        const selected = option.value === value;
        return (
          <BaseButton
            key={option.value}
            role="radio"
            checked={selected}
            tabIndex={selected ? 0 : -1}
            track={null}
            availableReadOnly
            onClick={() => choose(option.value)}
            className={previews ? "group flex min-w-0 flex-col gap-space-8" : segmentClass(selected)}
          >
            {previews && <ThemePreview theme={option.value} selected={selected} />}
            <span
              className={
                previews
                  ? `w-full text-center text-small ${selected ? "font-semibold" : "text-secondary group-hover:text-primary"}`
                  : "wrap-break-word"
              }
            >
              {option.label}
            </span>
          </BaseButton>
        );
      })}
    </div>
  );
}

const segmentClass = (selected: boolean) =>
  `mivo-touch min-h-tile rounded-sm border px-space-12 text-small transition-colors duration-(--duration-fast) ease-out ${selected ? "border-strong bg-raised text-primary" : "border-transparent text-secondary hover:text-primary"}`;

interface ThemePreviewProps {
  readonly theme: string;
  readonly selected: boolean;
}

function ThemePreview({ theme, selected }: ThemePreviewProps) {
  return (
    <span
      aria-hidden="true"
      className={`flex aspect-16/9 w-full overflow-hidden rounded-lg border transition-colors duration-(--duration-fast) ease-out ${selected ? "border-accent ring-1 ring-accent" : "border-strong group-hover:border-control"}`}
    >
      <SmallPage theme={theme === "dark" ? "dark" : "light"} />
      {theme === "system" && <SmallPage theme="dark" />}
    </span>
  );
}

/** A sidebar, some lines of text and the one thing to press. */
function SmallPage({ theme }: { readonly theme: "dark" | "light" }) {
  return (
    <span data-theme={theme} className="flex min-w-0 flex-1 bg-canvas">
      <span className="w-1/4 border-subtle border-r bg-sidebar" />
      <span className="flex min-w-0 flex-1 flex-col justify-center gap-space-4 p-space-8">
        <span className="h-space-4 w-3/4 rounded-full bg-primary opacity-70" />
        <span className="h-space-4 w-full rounded-full bg-raised" />
        <span className="h-space-4 w-1/2 rounded-full bg-accent" />
      </span>
    </span>
  );
}
