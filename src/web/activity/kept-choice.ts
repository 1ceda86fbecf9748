import { useState } from "react";
import { onAppDataReset } from "../stores/lifecycle";
import type { ActivityChoice } from "./filters";

// What somebody looked for is there again on the way back, and not when they come to the screen anew. The words stay
// in the page: its history, which the browser writes down, has a name for them only.

const choices = new Map<string, Partial<ActivityChoice>>();
onAppDataReset(() => choices.clear());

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
