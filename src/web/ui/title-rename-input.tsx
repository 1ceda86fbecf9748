import { useLayoutEffect, useRef, useState } from "react";
import { pressedKey } from "./keys";

interface TitleRenameInputProps {
  readonly label: string;
  /** What it is called so far. */
  readonly title: string;
  readonly maxLength: number;
  readonly className: string;
  /** Comes before the end where a key brings it about. */
  readonly onEndKey?: () => void;
  readonly onCommit: (typed: string) => void;
  readonly onCancel: () => void;
}

/** A title while it is typed. Leaving the field keeps what was typed. */
export function TitleRenameInput(props: TitleRenameInputProps) {
  const { label, title, maxLength, className, onEndKey, onCommit, onCancel } = props;
  const [typed, setTyped] = useState(title);
  const field = useRef<HTMLInputElement>(null);
  const isOver = useRef(false);
  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);
  const end = (how: () => void) => {
    if (isOver.current) return;
    isOver.current = true;
    how();
  };
  const commit = () => (typed === title ? onCancel() : onCommit(typed));
  return (
    <input
      ref={field}
      aria-label={label}
      value={typed}
      maxLength={maxLength}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={() => end(commit)}
      onKeyDown={(event) => {
        const key = pressedKey(event);
        if (key !== "Enter" && key !== "Escape") return;
        event.preventDefault();
        onEndKey?.();
        end(key === "Enter" ? commit : onCancel);
      }}
      className={`min-w-0 rounded-md border border-strong bg-surface px-space-6 text-primary pointer-coarse:text-field-touch ${className}`}
    />
  );
}
