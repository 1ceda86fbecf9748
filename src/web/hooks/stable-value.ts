import { structurallyEqual } from "@mivo/shared/values/equality";
import { useState } from "react";

/** The first of all equal values that a view came with, so that what depends on it rests while nothing changes. */
export function useStableValue<Value>(value: Value): Value {
  const [kept, setKept] = useState({ value });
  if (structurallyEqual(kept.value, value)) return kept.value;
  setKept({ value });
  return value;
}
