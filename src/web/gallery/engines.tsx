/*
 * Draws one table of engine states in three modes, so that the same state can be compared across
 * the places where it appears. Each table entry pairs a status row with the few context fields
 * that differ from a resting baseline, and `rowView` turns the merged result into what `EngineRow`
 * shows. Sections for signed-out engines, browser extensions and computer permissions follow, fed
 * from the same row builder or from fixed values where they take any.
 */
import { AI_APP_CATALOG } from "../engines/apps/names";
import { BrowserExtensions, PermissionsSection } from "../engines/browsers";
import { EngineRow } from "../engines/list/row";
import { type EngineListMode, type RowContext, rowView } from "../engines/list/row-view";
import { SignedOutEnginesSection } from "../engines/list/signed-out";
import type { EngineStatusRow } from "../engines/status/rows";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { Section, Specimens } from "./specimens";

/**
 * Any status except "notInstalled" counts as installed, so "installing" and "unsupported" do too
 * unless `more` says otherwise. The catalog entry is spread first and `more` last, so a specimen
 * can replace any field.
 */
const row = (
  id: EngineStatusRow["id"],
  status: EngineStatusRow["status"],
  more: Partial<EngineStatusRow> = {},
) => ({
  ...AI_APP_CATALOG[id],
  id,
  status,
  installed: status !== "notInstalled",
  waiting: false,
  users: [],
  signedOut: false,
  ...more,
});

/**
 * The context of a row with nothing going on. `mode` is left out of the type because `Rows`
 * supplies it, which makes forgetting it a type error.
 */
const AT_REST: Omit<RowContext, "mode"> = {
  phase: "detected",
  chosen: true,
  modelsOff: false,
  step: undefined,
  notice: undefined,
  pending: undefined,
  checking: false,
  atSignInPage: false,
  setupOn: true,
};

/**
 * The context may be omitted when the baseline fits. Row and context together are turned into the
 * React key, so no two entries may be equal in both: "cursor" is "notInstalled" three times, each
 * with a different context.
 */
const STATES: readonly (readonly [EngineStatusRow, Partial<RowContext>?])[] = [
  [row("claude", "inUse", { users: ["Mivo"] })],
  [row("codex", "ready"), { chosen: false }],
  [row("copilot", "loggedOut")],
  [row("codex", "loggedOut", { waiting: true })],
  [row("opencode", "loggedOut")],
  [row("vibe", "loggedOut", { added: false, reportedLoggedIn: false })],
  [row("claude", "loading")],
  [row("cursor", "notInstalled")],
  [row("claude", "unconnected")],
  [row("opencode", "installing"), { step: "script" }],
  [row("antigravity", "finishing")],
  [row("cursor", "notInstalled"), { step: "browser" }],
  [row("cursor", "notInstalled"), { step: "browser", notice: "checkedNotFound" }],
  [row("codex", "notInstalled"), { notice: "installFailed" }],
  [row("codex", "unchecked"), { notice: "installNotFound" }],
  [row("copilot", "policyBlocked")],
  [row("antigravity", "prerequisite")],
  [row("vibe", "unsupported")],
];

/**
 * Two plain states, then two sets of permissions. `restart` is true only in the set where both
 * permissions are granted.
 */
const PERMISSIONS = [
  ...(["loading", "failed"] as const),
  { screenRecording: true, accessibility: false, restart: false },
  { screenRecording: true, accessibility: true, restart: true },
];

const nothing = () => {};

function Rows({ mode }: { readonly mode: EngineListMode }) {
  // Later spreads win: baseline, then the entry's context, then the mode. An entry with only
  // `step: "browser"` keeps the phase "detected", and a missing context spreads as nothing.
  // `chosen` is also passed on its own, and its fallback of true must match the one in `AT_REST`.
  // Only "setup" gets a toggle handler, and only an "installing" row gets progress, fixed at 40
  // percent of step 1 of 2.
  return (
    <ul className={`${LIST_CARD_CLASSES} flex w-measure-narrow max-w-full flex-col`}>
      {STATES.map(([state, context]) => (
        <EngineRow
          key={JSON.stringify([state, context])}
          view={rowView(state, { ...AT_REST, ...context, mode })}
          linked={mode === "engines"}
          chosen={context?.chosen ?? true}
          onToggle={mode === "setup" ? nothing : undefined}
          notFound={context?.notice === "installNotFound"}
          progress={
            state.status === "installing" ? { step: "script", index: 1, count: 2, percent: 40 } : undefined
          }
          cancellable={false}
          onAction={nothing}
        />
      ))}
    </ul>
  );
}

/**
 * The signed-out section gets two rows that differ in `waiting` as well as in the app, so both
 * cases stand side by side.
 */
export const EngineSpecimens = () => (
  <Section title="AI apps">
    <Specimens name="In the first steps">
      <Rows mode="setup" />
    </Specimens>
    <Specimens name="In the settings">
      <Rows mode="engines" />
    </Specimens>
    <Specimens name="To be added">
      <Rows mode="add" />
    </Specimens>
    <Specimens name="With work that waits">
      <SignedOutEnginesSection
        rows={[row("copilot", "loggedOut"), row("codex", "loggedOut", { waiting: true })]}
      />
    </Specimens>
    <Specimens name="Browser extensions">
      <div className="w-measure-narrow max-w-full">
        <BrowserExtensions />
      </div>
    </Specimens>
    <Specimens name="Computer use on a Mac">
      {PERMISSIONS.map((state) => (
        <div key={JSON.stringify(state)} className="w-measure-narrow max-w-full">
          <PermissionsSection state={state} />
        </div>
      ))}
    </Specimens>
  </Section>
);
