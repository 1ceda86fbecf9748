import type { ModelInfo } from "@mivo/shared/runtime/protocol/harness";
import { ModelRow } from "../engines/models/list";
import { UsagePanel } from "../engines/usage/panel";
import type { ReportedUsage, UsageWindow } from "../engines/usage/reading";
import type { UsageReading } from "../engines/usage/use-reading";
import { useI18n } from "../i18n/use-i18n";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { SettingsDialogRow } from "../ui/settings-dialog";
import { Section, Specimens } from "./specimens";

const HOUR = 3_600_000;
const now = Date.now();
const fiveHours: UsageWindow = {
  id: "five",
  kind: "fiveHour",
  source: "reported",
  observedAt: null,
  remaining: 0.42,
  resetsAt: now + 2 * HOUR,
};
const week: UsageWindow = {
  ...fiveHours,
  id: "week",
  kind: "weekly",
  remaining: 0.005,
  resetsAt: now + 90 * HOUR,
};
const reported = (more: Partial<ReportedUsage> = {}): ReportedUsage => ({
  status: "reported",
  checkedAt: now,
  canRefresh: true,
  stale: false,
  partial: false,
  windows: [fiveHours, week],
  ...more,
});

const READINGS: Readonly<Record<string, UsageReading["usage"]>> = {
  loading: { status: "loading" },
  "half used up": reported(),
  "used up": reported({ windows: [{ ...fiveHours, remaining: 0 }, week] }),
  "old and not whole": reported({
    stale: true,
    partial: true,
    windows: [
      { ...week, remaining: null, resetsAt: null },
      { ...fiveHours, kind: "modelLimit", model: "Opus" },
    ],
  }),
  "seen in a refusal": reported({
    windows: [{ ...fiveHours, kind: "otherWindow", source: "observed", observedAt: now, remaining: 0 }],
  }),
  failed: { status: "error" },
  "not told": { status: "unavailable" },
  "signed out": { status: "signedOut" },
};

const MODEL: ModelInfo = {
  id: "provider/thinker-4",
  name: "Thinker 4",
  tier: "frontier",
  context_tokens: 200_000,
  price: { input: 3, output: 0.25 },
  metadata_capabilities: {
    reasoning: true,
    tool_call: true,
    attachment: true,
    input_modalities: ["text", "image"],
    output_modalities: ["text"],
  },
};

const nothing = () => {};

export function PlanSpecimens() {
  const { text } = useI18n();
  return (
    <Section title="Plans and models">
      {Object.entries(READINGS).map(([name, usage]) => (
        <Specimens key={name} name={name}>
          <div className="w-dialog-lg max-w-full">
            <UsagePanel app="Claude" hasPlan reading={{ usage, known: null, refresh: nothing }} />
          </div>
        </Specimens>
      ))}
      <Specimens name="Model">
        <div className={`${LIST_CARD_CLASSES} w-dialog-lg max-w-full`}>
          <ModelRow model={MODEL} on disabled={false} busy={false} onChange={nothing} />
          <ModelRow model={{ id: "plain", name: "" }} on={false} disabled busy onChange={nothing} />
        </div>
      </Specimens>
      <Specimens name="Row with a dialog">
        <div className="w-dialog-lg max-w-full rounded-lg border border-subtle bg-surface">
          <SettingsDialogRow message="engines.title" icon="sparkles" value={text("engines.status.inUse")}>
            {text("engines.models.description")}
          </SettingsDialogRow>
        </div>
      </Specimens>
    </Section>
  );
}
