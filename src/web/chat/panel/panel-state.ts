import { createSignal } from "@mivo/shared/stores/signal";
import { useCallback, useSyncExternalStore } from "react";
import { z } from "zod";
import { onAppDataReset } from "../../stores/lifecycle";
import { PANEL_MIN_WIDTH } from "../../ui/pane-widths";

// How wide side panels are and whether they show, which outlives the page, and what the page remembers of their content.

const PanelStateSchema = z.object({
  /** null leaves the panel as wide as it opens. */
  width: z.number().nullable(),
  shown: z.boolean(),
});
type PanelState = Readonly<z.infer<typeof PanelStateSchema>>;

/** A tab that shows a view opens wide, the others as narrow as they get. */
export type PanelKind = "tasks" | "details" | "view";

const DEFAULT_STATE: PanelState = { width: null, shown: true };

const PANEL_MAX_PERCENT = 70;
const NARROW_WINDOW_WIDTH = 1100;
const PANEL_KEY_STEP = 16;
const PANEL_KEY_BIG_STEP = 64;

const changed = createSignal();
const onPanelChange = changed.subscribe;

const panelStorageKey = (name: string) => `mivo.panel.${name}`;
/** What was read from which text, so that the same text gives the same value. */
const readStates = new Map<string, { readonly text: string; readonly state: PanelState }>();

function parseState(text: string): PanelState {
  try {
    return PanelStateSchema.safeParse(JSON.parse(text)).data ?? DEFAULT_STATE;
  } catch {
    return DEFAULT_STATE;
  }
}

export function readPanelState(name: string): PanelState {
  const text = localStorage.getItem(panelStorageKey(name));
  if (text === null) return DEFAULT_STATE;
  const known = readStates.get(name);
  if (known?.text === text) return known.state;
  const state = parseState(text);
  readStates.set(name, { text, state });
  return state;
}

export function savePanelState(name: string, changes: Partial<PanelState>): void {
  localStorage.setItem(panelStorageKey(name), JSON.stringify({ ...readPanelState(name), ...changes }));
  changed.emit();
}

export const usePanelState = (name: string): PanelState =>
  useSyncExternalStore(
    onPanelChange,
    useCallback(() => readPanelState(name), [name]),
  );

export const panelMaxWidth = (windowWidth: number): number =>
  Math.max(PANEL_MIN_WIDTH, Math.floor((windowWidth * PANEL_MAX_PERCENT) / 100));

const clampPanelWidth = (width: number, windowWidth: number): number =>
  Math.min(Math.max(Math.round(width), PANEL_MIN_WIDTH), panelMaxWidth(windowWidth));

const defaultPanelWidth = (kind: PanelKind, windowWidth: number): number =>
  kind === "view" ? Math.floor(windowWidth / 2) : PANEL_MIN_WIDTH;

/** How wide the panel is in this window. What the person chose stays stored for a wider one. */
export const effectivePanelWidth = (
  savedWidth: number | null,
  windowWidth: number,
  kind: PanelKind,
): number => clampPanelWidth(savedWidth ?? defaultPanelWidth(kind, windowWidth), windowWidth);

/** The window has no room for the panel beside the page, only over it. */
export const isPanelOverlayWidth = (windowWidth: number): boolean => windowWidth < NARROW_WINDOW_WIDTH;

export const hasCoarsePointer = (): boolean =>
  typeof matchMedia === "function" && matchMedia("(pointer: coarse)").matches;

/** The width after a key on the panel's edge, which is its left one; null for keys that do not resize. */
export function keyboardPanelWidth(
  width: number,
  key: string,
  withShift: boolean,
  windowWidth: number,
): number | null {
  const step = withShift ? PANEL_KEY_BIG_STEP : PANEL_KEY_STEP;
  if (key === "ArrowLeft") return clampPanelWidth(width + step, windowWidth);
  return key === "ArrowRight" ? clampPanelWidth(width - step, windowWidth) : null;
}

export const dragPanelWidth = (pointerX: number, windowWidth: number): number =>
  clampPanelWidth(windowWidth - pointerX, windowWidth);

type PressedKey = Pick<KeyboardEvent, "code" | "shiftKey" | "ctrlKey" | "metaKey">;

/** The keys that show and hide the panel. */
export const isPanelShortcut = ({ code, shiftKey, ctrlKey, metaKey }: PressedKey): boolean =>
  code === "Period" && shiftKey && (ctrlKey || metaKey);

const seenSignatures = new Map<string, string>();
const scopeMemories = new Map<string, unknown>();

/** Notes which content the person saw in the panel. */
export function markPanelSeen(name: string, key: string, signature: string): void {
  const id = `${name}:${key}`;
  if (seenSignatures.get(id) === signature) return;
  seenSignatures.set(id, signature);
  changed.emit();
}

export const usePanelSeen = (name: string, key: string): string | null =>
  useSyncExternalStore(onPanelChange, () => seenSignatures.get(`${name}:${key}`) ?? null);

interface ScopeMemory<State> {
  /** What was remembered last, if anything. */
  readonly state: State | undefined;
  readonly remember: (state: State) => void;
}

/** What a part of the panel leaves behind for when its place is shown again. Each scope holds one kind of state. */
export const scopeMemory = <State>(scope: string): ScopeMemory<State> => ({
  state: scopeMemories.get(scope) as State | undefined,
  remember: (state) => void scopeMemories.set(scope, state),
});

/** Forgets what was in the panels. How wide they are is no matter of the account. */
function clearPanelMemory(): void {
  seenSignatures.clear();
  scopeMemories.clear();
  changed.emit();
}
onAppDataReset(clearPanelMemory);
