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

/** What a step is, and a word on how to do it. */
export function StepText({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <>
      <p className="font-semibold text-small">{title}</p>
      <p className="text-pretty text-caption text-secondary">{children}</p>
    </>
  );
}
