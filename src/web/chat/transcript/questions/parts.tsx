import type { ReactNode } from "react";
import { Icon } from "../../../ui/icon";

export function QuestionHeading({
  answered,
  children,
}: {
  readonly answered: boolean;
  readonly children: ReactNode;
}) {
  return (
    <div className="flex gap-space-8 text-secondary text-small">
      <span className={`flex h-lh items-center ${answered ? "text-success" : "text-accent-text"}`}>
        <Icon name={answered ? "check" : "message"} size={14} />
      </span>
      {children}
    </div>
  );
}

export function GivenAnswer({ question, answer }: { readonly question: string; readonly answer: string }) {
  return (
    <div className="flex flex-col gap-space-2">
      <p className="wrap-anywhere text-secondary text-small">{question}</p>
      <p data-private="true" className="wrap-anywhere whitespace-pre-wrap">
        {answer}
      </p>
    </div>
  );
}
