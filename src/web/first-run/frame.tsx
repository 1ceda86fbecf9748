/*
 * Lays out the first run in the window. Signing in gets a centred panel of its own; the other
 * steps are drawn below a header that drags the window and a list showing how far the person is.
 * Which component belongs to a step is looked up in a table of slots, which a caller can replace.
 * The frame keeps no step itself: it draws the one it is given.
 */
import type { ComponentType, ReactNode } from "react";
import type { WindowPlatform } from "../device/platform";
import { useMacTitleInset } from "../device/window-state";
import { useI18n } from "../i18n/use-i18n";
import { Icon } from "../ui/icon";
import { lazyComponent } from "../ui/lazy-component";
import { MascotMark } from "../ui/mascot/pictures";
import { useNarrowWindow } from "../ui/window-size";
import { CenteredBelowTitleBar } from "../window/chrome";
import { FirstRunFinishStep } from "./finish";
import { SignInStepPanel } from "./sign-in-step";
import {
  FIRST_RUN_STEP_LABELS,
  hasMacPermissions,
  type ListedStep,
  listedSteps,
  type OpenFirstRunStep,
} from "./steps";

/**
 * A record over the remaining steps must name each of them, so a newly added step without a
 * component does not compile.
 */
type FirstRunSlots = Readonly<Record<Exclude<OpenFirstRunStep, "signIn">, ComponentType>>;

/**
 * Two steps share one component. When one follows the other directly, React keeps it mounted with
 * its state; coming from the permissions it mounts afresh and reads the step anew.
 */
export const FIRST_RUN_SLOTS: FirstRunSlots = {
  aiApps: FirstRunFinishStep,
  permissions: lazyComponent(async () => (await import("./mac-permissions")).MacPermissionsStep),
  startChat: FirstRunFinishStep,
};

export interface FirstRunFrameProps {
  readonly step: OpenFirstRunStep;
  readonly platform: WindowPlatform;
  /** What the window shows until there is a step to take. */
  readonly starting: ReactNode;
  readonly slots?: FirstRunSlots;
}

/** What a new person sees in place of the app: where they are on the way there, and the step itself. */
export function FirstRunFrame({ step, platform, starting, slots = FIRST_RUN_SLOTS }: FirstRunFrameProps) {
  const { text } = useI18n();
  // Leaves room at the left of the header for the window buttons of macOS.
  const hasMacButtons = useMacTitleInset(platform);
  const isNarrow = useNarrowWindow();
  // The hooks above have to run on this path too, so the return cannot move before them. It also
  // narrows `step` to the keys that `slots` has.
  if (step === "signIn")
    return (
      <CenteredBelowTitleBar>
        <SignInStepPanel starting={starting} />
      </CenteredBelowTitleBar>
    );
  // The capital letter matters: JSX would take a lowercase name for an HTML element.
  const Step = slots[step];
  return (
    <div className="absolute inset-0 flex flex-col">
      <header
        className={`mivo-drag flex h-header shrink-0 items-center gap-space-8 px-space-24 ${hasMacButtons ? "pl-[calc(var(--spacing-space-52)+var(--spacing-space-32))]" : ""}`}
      >
        <MascotMark size="md" />
        <span className="font-strong text-heading">{text("app.name")}</span>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-space-24 [scrollbar-gutter:stable_both-edges]">
        <div
          className={`mx-auto flex max-w-full flex-col gap-space-32 py-space-24 ${isNarrow ? "w-dialog-lg" : "w-setup"}`}
        >
          <StepList steps={listedSteps(step, hasMacPermissions())} />
          <Step />
        </div>
      </div>
    </div>
  );
}

/**
 * A line follows each step but the last, so three steps are joined by two lines. Dots and lines
 * are hidden from screen readers, which learn the current step from `aria-current`.
 */
export function StepList({ steps }: { readonly steps: readonly ListedStep[] }) {
  const { text } = useI18n();
  return (
    <ol
      aria-label={text("firstRun.steps.label")}
      className="flex flex-wrap items-center justify-center gap-x-space-12 gap-y-space-8 text-small"
    >
      {steps.map(({ step, status }, index) => (
        <li
          key={step}
          aria-current={status === "current" ? "step" : undefined}
          className={`flex items-center gap-space-8 ${status === "current" ? "font-semibold" : "text-secondary"}`}
        >
          {status === "done" ? (
            <Icon name="check" size={14} className="text-success" />
          ) : (
            <span
              aria-hidden="true"
              className={`size-dot rounded-full ${status === "current" ? "bg-accent" : "bg-secondary"}`}
            />
          )}
          {text(FIRST_RUN_STEP_LABELS[step])}
          {index < steps.length - 1 && (
            <span aria-hidden="true" className="ml-space-4 w-space-24 border-strong border-t" />
          )}
        </li>
      ))}
    </ol>
  );
}
