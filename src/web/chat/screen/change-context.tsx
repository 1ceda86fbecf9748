import type { ChangeContext } from "@mivo/shared/records/limit-change";
import { useI18n } from "../../i18n/use-i18n";

/** What the person's request to change a coworker is about. */
export function ChangeContextCard({ change }: { readonly change: ChangeContext }) {
  const { text } = useI18n();
  const { chat, task, action, limit } = change;
  if (!chat && !task) return null;
  return (
    <div className="wrap-anywhere flex flex-col gap-space-2 rounded-lg border border-subtle bg-surface px-space-14 py-space-12 text-small">
      {task && <p className="font-semibold">{text("change.task", { task })}</p>}
      {chat && <p className="font-semibold">{text("change.context", { chat })}</p>}
      {action && <p className="text-secondary">{text("change.blocked", { action })}</p>}
      {limit && <p className="text-secondary">{text("change.limit", { limit })}</p>}
    </div>
  );
}
