import { type RefObject, useEffect, useState } from "react";
import { onAppDataReset } from "../stores/lifecycle";
import type { ActivityChoice } from "./filters";

// What somebody looked for is there again on the way back, and so is how far they had come in the list; not when they
// come to the screen anew. The words stay in the page: its history, which the browser writes down, has a name for them
// only.

const choices = new Map<string, Partial<ActivityChoice>>();
const tops = new Map<string, number>();
onAppDataReset(() => {
  choices.clear();
  tops.clear();
});

/** The name of the page's present place in its history. */
function placeName(): string {
  const { history } = window;
  const known: unknown = history.state?.activity;
  if (typeof known === "string") return known;
  const name = crypto.randomUUID();
  history.replaceState({ ...history.state, activity: name }, "");
  return name;
}

export function useKeptChoice(): [Partial<ActivityChoice>, (change: Partial<ActivityChoice>) => void] {
  const [place] = useState(placeName);
  const [chosen, setChosen] = useState(choices.get(place) ?? {});
  const change = (part: Partial<ActivityChoice>) =>
    setChosen((known) => {
      const next = { ...known, ...part };
      choices.set(place, next);
      return next;
    });
  return [chosen, change];
}

/** Whatever the person does then, they are where they want to be. */
const OWN_MOVES = ["wheel", "pointerdown", "keydown"] as const;

/** Goes back to where the person had scrolled to. The list grows towards it: its rows come in steps, and its pages. */
export function useKeptTop(region: RefObject<HTMLElement | null>): void {
  const [place] = useState(placeName);
  useEffect(() => {
    const list = region.current;
    if (!list) return;
    const ended = new AbortController();
    const { signal } = ended;
    let wanted = tops.get(place) ?? 0;
    const goOn = () => {
      if (wanted === 0) return;
      list.scrollTo({ top: wanted, behavior: "instant" });
      if (list.scrollTop >= wanted - 1) wanted = 0;
    };
    const growth = new ResizeObserver(goOn);
    for (const content of list.children) growth.observe(content);
    for (const move of OWN_MOVES) list.addEventListener(move, () => (wanted = 0), { signal, passive: true });
    list.addEventListener("scroll", () => wanted === 0 && tops.set(place, list.scrollTop), { signal });
    return () => {
      ended.abort();
      growth.disconnect();
    };
  }, [region, place]);
}
