import { type ReactNode, useEffect, useRef } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { BaseButton } from "./button";
import { focusElement } from "./focus";
import { scrollIntoViewNearest } from "./scroll";

interface TabListProps<Id extends string> {
  readonly label: string;
  readonly tabs: readonly {
    readonly id: Id;
    readonly label: string;
    /** The message key under which presses are counted. */
    readonly track: MessageKey;
    /** Stands behind the label, such as a count. */
    readonly end?: ReactNode;
  }[];
  readonly selected: Id;
  /** Id of the element that shows what belongs to the selected tab. */
  readonly controls: string;
  readonly onSelect: (id: Id) => void;
}

export function TabList<Id extends string>({ label, tabs, selected, controls, onSelect }: TabListProps<Id>) {
  const strip = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another tab is selected then.
  useEffect(() => {
    const tabs = strip.current;
    if (!tabs) return;
    const show = () => scrollIntoViewNearest(tabs.querySelector("[aria-selected=true]"));
    show();
    const room = new ResizeObserver(show);
    room.observe(tabs);
    return () => room.disconnect();
  }, [selected]);
  return (
    <div
      ref={strip}
      role="tablist"
      aria-label={label}
      onKeyDown={({ key, currentTarget, target }) => {
        const buttons = [...currentTarget.querySelectorAll("button")];
        const position = buttons.indexOf(target as HTMLButtonElement);
        if (key === "ArrowRight") focusElement(buttons[position + 1] ?? buttons[0]);
        if (key === "ArrowLeft") focusElement(buttons.at(position - 1));
      }}
      className="mivo-tabs flex flex-wrap gap-x-space-12 phone:flex-nowrap phone:overflow-x-auto border-subtle border-b"
    >
      {tabs.map((tab) => (
        <BaseButton
          key={tab.id}
          role="tab"
          selected={tab.id === selected}
          controls={controls}
          track={tab.track}
          onClick={() => onSelect(tab.id)}
          className={`flex min-h-control shrink-0 items-center gap-space-8 whitespace-nowrap border-b-2 px-space-4 font-semibold text-small transition-colors duration-(--duration-fast) ease-out focus-visible:-outline-offset-2 pointer-coarse:min-h-control-lg ${tab.id === selected ? "border-primary text-primary" : "border-transparent text-secondary hover:text-primary"}`}
        >
          {tab.label}
          {tab.end}
        </BaseButton>
      ))}
    </div>
  );
}
