import type { ReactNode } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { LoadingLine } from "../../ui/loading-line";

interface SignInRowProps {
  readonly app: string;
  /** Null while it is being found out. */
  readonly value: string | null;
  readonly children: ReactNode;
}

/** Whether somebody is signed in to an app, and who. */
export function SignInRow({ app, value, children }: SignInRowProps) {
  const { text } = useI18n();
  return (
    <div className="flex flex-col gap-space-2">
      <span className="text-caption text-secondary">{text("engines.details.account")}</span>
      <span data-private="true" className="wrap-anywhere font-semibold">
        {value ?? <LoadingLine role="status">{text("engines.status.checking", { app })}</LoadingLine>}
      </span>
      {children}
    </div>
  );
}
