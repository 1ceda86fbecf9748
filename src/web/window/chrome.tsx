/*
 * Draws the frame of a desktop window inside the page: the caption buttons, a strip to drag the
 * window by and the area below them. The platform decides what appears: "none" gets neither
 * buttons nor strip, "macos" only an empty place for the system's buttons, and "windows" real
 * ones. Clicks leave CaptionButtons as plain callbacks, which WindowsControls turns into window
 * commands for onControl. FramedPage puts these parts together with the state from
 * useWindowControls.
 */
import type { WindowCommand } from "@mivo/shared/bridge/contract";
import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import type { WindowPlatform } from "../device/platform";
import { hasWindowControls } from "../device/window-state";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { BaseButton } from "../ui/button";
import { useTopLayer } from "../ui/top-layer";
import { useWindowControls } from "./controls";

/**
 * Paths for the 12 by 12 box of CaptionGlyph, drawn as strokes without a fill. The halves keep
 * straight lines sharp: a stroke one unit wide at 6.5 covers exactly 6 to 7. The keys also type
 * the labels, so a new glyph needs a label too.
 */
const GLYPHS = {
  minimize: "M1 6.5h10",
  maximize: "M1.5 1.5h9v9h-9z",
  restore: "M1.5 3.5h7v7h-7zM3.5 3.5v-2h7v7h-2",
  close: "m1.5 1.5 9 9m0-9-9 9",
} as const;

function CaptionGlyph({ kind }: { readonly kind: keyof typeof GLYPHS }) {
  return (
    <svg viewBox="0 0 12 12" width={12} height={12} fill="none" stroke="currentColor" aria-hidden="true">
      <path d={GLYPHS[kind]} />
    </svg>
  );
}

/**
 * The literal platform sets this apart from the macOS shape, which has no labels or callbacks;
 * once "macos" is ruled out, the other props can be read.
 */
interface WindowsCaptionProps {
  readonly platform: "windows";
  readonly maximized: boolean;
  readonly labels: Readonly<Record<keyof typeof GLYPHS, string>>;
  readonly onMinimize: () => void;
  readonly onMaximize: () => void;
  /** Without it there is no close button, and its place stays empty. */
  readonly onClose?: () => void;
}

/** macOS draws its own buttons; the page only keeps their place. */
export function CaptionButtons(props: WindowsCaptionProps | { readonly platform: "macos" }) {
  if (props.platform === "macos") return <div aria-hidden="true" className="h-space-12 w-space-52" />;
  // A maximized window changes the glyph, label and tracking name of the middle button, but its
  // click still goes to onMaximize. Restoring is left to whoever receives that call.
  const { maximized, labels, onMinimize, onMaximize, onClose } = props;
  return (
    <div
      data-window-controls
      className="mivo-no-drag fixed top-0 right-0 z-(--z-window-controls) flex h-control w-window-controls text-secondary"
    >
      <CaptionButton
        kind="minimize"
        track="windowControls.minimise"
        label={labels.minimize}
        onClick={onMinimize}
      />
      <CaptionButton
        kind={maximized ? "restore" : "maximize"}
        track={maximized ? "windowControls.restore" : "windowControls.maximise"}
        label={maximized ? labels.restore : labels.maximize}
        onClick={onMaximize}
      />
      {onClose && (
        <CaptionButton kind="close" track="windowControls.close" label={labels.close} onClick={onClose} />
      )}
    </div>
  );
}

interface CaptionButtonProps {
  readonly kind: keyof typeof GLYPHS;
  readonly track: MessageKey;
  readonly label: string;
  readonly onClick: () => void;
}

/**
 * Hands on everything but kind to BaseButton. The spread comes first, so the attributes written
 * after it win over a prop of the same name.
 */
function CaptionButton({ kind, ...button }: CaptionButtonProps) {
  return (
    <BaseButton
      {...button}
      availableReadOnly
      // As with any window: the keyboard has the system's own ways to do the same.
      tabIndex={-1}
      className={`flex h-full w-window-button items-center justify-center transition-colors duration-(--duration-fast) ease-out focus-visible:-outline-offset-2 ${kind === "close" ? "hover:bg-window-close hover:text-on-window-close" : "hover:bg-raised"}`}
    >
      <CaptionGlyph kind={kind} />
    </BaseButton>
  );
}

interface WindowControlsProps {
  readonly platform: WindowPlatform;
  /**
   * Spelt with an s here and in the commands, but with a z in CaptionButtons; WindowsControls maps
   * the one to the other.
   */
  readonly maximised: boolean;
  readonly onControl: (command: WindowCommand) => void;
  /** While a choice has to be made first. */
  readonly hideClose?: boolean;
}

/**
 * Leaves early for two platforms, so the hooks that Windows needs live in a component of their
 * own. Called here after a return, they would break the fixed order that React relies on.
 */
export function WindowControls(props: WindowControlsProps) {
  if (props.platform === "none") return null;
  // The box is empty and lets the pointer through, so it does not catch clicks meant for what lies
  // beneath it.
  if (props.platform === "macos")
    return (
      <div className="pointer-events-none fixed top-space-20 left-space-20 z-(--z-window-controls)">
        <CaptionButtons platform="macos" />
      </div>
    );
  return <WindowsControls {...props} />;
}

/** Above every dialog: whatever else the page asks, a window can be closed. */
function WindowsControls({ maximised, onControl, hideClose = false }: WindowControlsProps) {
  const { text } = useI18n();
  // The buttons move to the element from useTopLayer in the DOM, yet stay children of this
  // component for React. The hook stands among the arguments, where it is still called
  // unconditionally.
  return createPortal(
    <CaptionButtons
      platform="windows"
      maximized={maximised}
      labels={{
        minimize: text("windowControls.minimise"),
        maximize: text("windowControls.maximise"),
        restore: text("windowControls.restore"),
        close: text("windowControls.close"),
      }}
      onMinimize={() => onControl("minimise")}
      onMaximize={() => onControl("maximise")}
      onClose={hideClose ? undefined : () => onControl("close")}
    />,
    useTopLayer("overflow-visible"),
  );
}

/** The strip by which a person moves the window. In a browser it would only lie over what is to be pressed. */
export function TitleBarDragArea({ platform }: { readonly platform: WindowPlatform }) {
  if (platform === "none") return null;
  // On Windows the strip ends where the caption buttons begin, as its right edge keeps off by the
  // width they take.
  return (
    <div
      data-title-bar-drag
      className={`mivo-drag absolute top-0 left-0 h-control ${platform === "windows" ? "right-window-controls" : "right-0"}`}
    />
  );
}

interface Framed {
  readonly children: ReactNode;
}

/**
 * Leaves room at the top only where there are window controls. It is also the size container
 * against which CenteredBelowTitleBar measures its picture: at a height of 600 pixels, 33cqh
 * allows it 198.
 */
export function BelowTitleBar({ children }: Framed) {
  return (
    <div
      data-below-title-bar
      className={`@container-size absolute inset-x-0 bottom-0 flex min-h-0 flex-col overflow-y-auto [scrollbar-gutter:stable_both-edges] ${hasWindowControls() ? "top-control" : "top-0"}`}
    >
      {children}
    </div>
  );
}

/** In a low window its picture gives way to what there is to do. */
export function CenteredBelowTitleBar({ children }: Framed) {
  // Automatic margins centre the content while there is room and shrink to nothing when it is
  // taller, so its top can still be reached by scrolling.
  return (
    <BelowTitleBar>
      <div className="m-auto max-w-full p-space-24 [&_[data-mascot]]:max-h-[33cqh]">{children}</div>
    </BelowTitleBar>
  );
}

/** The window of a start-up screen, which has no sidebar yet. */
export function FramedPage({ children }: Framed) {
  // There is no rail here, and menu commands are taken in but do nothing. control is split off
  // because WindowControls takes it as onControl.
  const { control, ...controls } = useWindowControls(false, () => {});
  const { platform } = controls;
  return (
    <div className="relative min-h-0 flex-1 overflow-hidden bg-canvas text-primary">
      <TitleBarDragArea platform={platform} />
      <CenteredBelowTitleBar>{children}</CenteredBelowTitleBar>
      <WindowControls {...controls} onControl={control} />
    </div>
  );
}
