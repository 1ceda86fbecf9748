import { ICONS, type IconName, type IconPart } from "./icons";

interface IconProps {
  readonly name: IconName;
  /** Width and height in pixels. */
  readonly size?: number;
  readonly className?: string;
}

/** Decoration in the colour of the text around it: whatever shows only an icon needs a label of its own. */
export function Icon({ name, size = 16, className }: IconProps) {
  return (
    <svg
      viewBox="0 0 24 24"
      width={size}
      height={size}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.8}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      className={className ? `shrink-0 ${className}` : "shrink-0"}
    >
      {ICONS[name].map((part) => (
        <IconPartShape key={iconPartKey(part)} part={part} />
      ))}
    </svg>
  );
}

export function IconPartShape({ part }: { readonly part: IconPart }) {
  switch (part.kind) {
    case "path":
      return <path d={part.d} />;
    case "circle":
      return <circle cx={part.cx} cy={part.cy} r={part.r} />;
    case "rect":
      return <rect x={part.x} y={part.y} width={part.width} height={part.height} rx={part.rx} />;
  }
}

/** Tells a part from the others of its icon. */
export function iconPartKey(part: IconPart): string {
  switch (part.kind) {
    case "path":
      return part.d;
    case "circle":
      return `circle-${part.cx}-${part.cy}`;
    case "rect":
      return `rect-${part.x}-${part.y}-${part.width}`;
  }
}
