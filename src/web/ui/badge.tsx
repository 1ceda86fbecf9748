const TONES = {
  working: { fill: "bg-success-soft text-primary", dot: "bg-success" },
  needs: { fill: "bg-accent-soft text-accent-text", dot: "bg-accent" },
  stopped: { fill: "bg-danger-soft text-danger", dot: "bg-danger" },
  stalled: { fill: "bg-raised text-secondary", dot: "bg-accent-indicator" },
  neutral: { fill: "bg-raised text-secondary", dot: "bg-secondary" },
} as const;

export type StatusTone = keyof typeof TONES;

interface StatusBadgeProps {
  readonly label: string;
  readonly tone: StatusTone;
  readonly dot?: boolean;
  /** Says that the status is being read; the badge keeps its width meanwhile. */
  readonly pending?: string;
}

export function StatusBadge({ label, tone, dot = true, pending }: StatusBadgeProps) {
  const { fill, dot: dotColor } = TONES[tone];
  return (
    <span
      className={`relative inline-flex min-h-badge max-w-full shrink-0 items-center gap-space-6 rounded-[calc(var(--spacing-badge)/2)] px-space-8 font-semibold text-caption ${pending ? "inset-ring inset-ring-subtle" : fill}`}
    >
      <span aria-hidden={pending !== undefined} className={`contents ${pending ? "invisible" : ""}`}>
        {dot && <span className={`size-dot shrink-0 rounded-full ${dotColor}`} />}
        <span className="min-w-0">{label}</span>
      </span>
      {pending && (
        <span className="absolute inset-x-space-8 flex">
          <SkeletonLine label={pending} width="w-full" compact />
        </span>
      )}
    </span>
  );
}

/** How many things wait for the person; nothing where none does. */
export function UnreadCount({ value }: { readonly value: number }) {
  if (value <= 0) return null;
  return (
    <span className="inline-flex h-count min-w-count shrink-0 items-center justify-center rounded-full bg-accent px-count-inset font-bold text-count text-on-accent tabular-nums">
      {value}
    </span>
  );
}

interface SkeletonLineProps {
  /** Says what is being loaded. */
  readonly label: string;
  readonly width?: string;
  readonly compact?: boolean;
}

/** Stands where a text will be once it is loaded. */
export function SkeletonLine({ label, width = "w-illustration", compact = false }: SkeletonLineProps) {
  return (
    <span
      role="status"
      aria-label={label}
      className={`block max-w-full animate-pulse rounded-full bg-strong motion-reduce:animate-none ${compact ? "h-space-8" : "h-space-16"} ${width}`}
    />
  );
}
