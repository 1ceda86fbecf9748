import { initialOf } from "./page-classes";

const SIZES = {
  sm: "size-avatar-sm font-bold text-avatar",
  md: "size-avatar-md font-semibold text-caption",
  /** The outline keeps two overlapping avatars apart. */
  pair: "size-avatar-pair border-(length:--spacing-space-2) border-surface font-bold text-avatar-xs",
  card: "size-avatar-card font-semibold text-subheading",
  header: "size-avatar-header font-strong text-heading",
} as const;

interface AvatarProps {
  readonly initial: string;
  readonly size?: keyof typeof SIZES;
  /** Address of a picture, which then stands in place of the initial. */
  readonly picture?: string | null;
}

/** Decoration: whoever is meant is named beside it. */
export function Avatar({ initial, size = "md", picture = null }: AvatarProps) {
  return (
    <span
      aria-hidden="true"
      className={`inline-flex shrink-0 select-none items-center justify-center overflow-hidden rounded-full bg-raised text-primary ${SIZES[size]}`}
    >
      {picture === null ? initial : <img src={picture} alt="" className="size-full object-cover" />}
    </span>
  );
}

/** Stands for a coworker where their name has no room. */
export const NamedAvatar = ({ name }: { readonly name: string }) => (
  <span role="img" aria-label={name} title={name} className="flex">
    <Avatar size="sm" initial={initialOf(name)} />
  </span>
);
