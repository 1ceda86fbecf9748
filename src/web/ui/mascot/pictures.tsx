/*
 * Renders the pictures of the characters as inline SVG. A pose is looked up by its name and gets a
 * translated label, while the mark is one fixed picture without a label. Both go through the same
 * drawing component, which walks the tree of shapes and turns groups into g elements and the rest
 * into paths.
 */
import { createElement, memo, type ReactElement } from "react";
import { useI18n } from "../../i18n/use-i18n";
import type { Picture, Shape } from "./drawing";
import { mivoMark } from "./heads";
import { type MascotPose, POSES } from "./poses";

const ILLUSTRATION_SIZES = {
  sm: "size-illustration-sm",
  peek: "size-illustration-peek",
  md: "size-illustration",
  lg: "size-illustration-lg",
  /** The height of these follows the picture. */
  lgAuto: "h-auto w-illustration-lg",
  empty: "h-auto w-illustration-empty",
  emptySm: "h-auto w-illustration-empty-sm",
} as const;

interface MascotIllustrationProps {
  readonly pose: MascotPose;
  readonly size: keyof typeof ILLUSTRATION_SIZES;
  readonly className?: string;
}

/**
 * The pose name is also the end of a message key, so a new pose needs a text of the same name.
 */
export function MascotIllustration({ pose, size, className = "" }: MascotIllustrationProps) {
  const { text } = useI18n();
  return (
    <Drawing
      picture={POSES[pose]}
      label={text(`common.mascot.${pose}`)}
      className={`${ILLUSTRATION_SIZES[size]} ${className}`}
      data-mascot={pose}
    />
  );
}

/**
 * The mark is drawn around the origin, so it is moved to the middle at 68. It sits lower, at 76,
 * because the ears reach up about 60 and the chin down only 42: that leaves about 16 above and 18
 * below.
 */
const MARK: Picture = {
  width: 136,
  height: 136,
  shape: { transform: "translate(68 76)", shapes: [mivoMark] },
};

const MARK_SIZES = {
  sm: "size-mark-sm",
  md: "size-mark",
  lg: "size-mark-lg",
  xl: "size-mark-xl",
} as const;

interface MascotMarkProps {
  readonly size: keyof typeof MARK_SIZES;
  /** The phone layout opens a problem report after some taps on the mark. */
  readonly onPhoneReportTap?: () => void;
}

export function MascotMark({ size, onPhoneReportTap }: MascotMarkProps) {
  return <Drawing picture={MARK} className={MARK_SIZES[size]} onClick={onPhoneReportTap} />;
}

interface DrawingProps {
  readonly picture: Picture;
  /** Without one the drawing is decoration. */
  readonly label?: string;
  readonly className: string;
  readonly onClick?: (() => void) | undefined;
  readonly "data-mascot"?: MascotPose;
}

/**
 * The comparison yields true or undefined, never false, so a labelled drawing carries no
 * aria-hidden at all. What is left in rest goes onto the svg element.
 */
function Drawing({ picture, label, className, ...rest }: DrawingProps) {
  return (
    <svg
      viewBox={`0 0 ${picture.width} ${picture.height}`}
      fill="none"
      strokeLinecap="round"
      strokeLinejoin="round"
      role="img"
      aria-label={label}
      aria-hidden={label === undefined || undefined}
      className={`shrink-0 ${className}`}
      {...rest}
    >
      <Shapes shape={picture.shape} />
    </svg>
  );
}

/** Drawn once: a picture never changes. */
const Shapes = memo(({ shape }: { readonly shape: Shape }) => shapeElement(shape));

function shapeElement(shape: Shape): ReactElement {
  if (!("shapes" in shape)) return <path {...shape} />;
  const { shapes, ...attributes } = shape;
  // The children are passed as separate arguments and not as an array, so React asks for no keys.
  // Their order is the order of painting.
  return createElement("g", attributes, ...shapes.map(shapeElement));
}
