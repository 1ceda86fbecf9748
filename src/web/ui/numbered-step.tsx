import type { ReactNode } from "react";

interface NumberedStepProps {
  readonly number: number;
  readonly children: ReactNode;
}

/** One item of an ordered list of things to do. */
export const NumberedStep = ({ number, children }: NumberedStepProps) => (
  <li className="flex gap-space-12">
    <span
      aria-hidden="true"
      className="flex size-avatar-sm shrink-0 items-center justify-center rounded-full bg-raised font-bold text-caption"
    >
      {number}
    </span>
    <div className="flex min-w-0 flex-1 flex-col gap-space-4">{children}</div>
  </li>
);
