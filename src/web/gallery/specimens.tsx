import type { ReactNode } from "react";

/** A group of pieces under one heading. */
export function Section({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <section id={title.toLowerCase()} className="flex flex-col gap-space-20">
      <h2 className="font-strong text-heading">{title}</h2>
      {children}
    </section>
  );
}

/** One piece in several states, behind the name of what they have in common. */
export function Specimens({ name, children }: { readonly name: string; readonly children: ReactNode }) {
  return (
    <div className="flex items-center gap-space-16 phone:flex-col phone:items-start phone:gap-space-8">
      <h3 className="w-tab shrink-0 text-caption text-secondary">{name}</h3>
      <div className="flex min-w-0 max-w-full flex-wrap items-center gap-space-12">{children}</div>
    </div>
  );
}
