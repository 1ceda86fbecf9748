import type { HardLimit } from "@mivo/shared/records/hard-limit";
import { LimitRow } from "../limits/sections";
import { Section } from "./specimens";

const LIMIT: HardLimit = {
  ...{ version: 1, organization_id: null, user_id: null, coworker_id: "ana", project_id: null },
  ...{ text: "Never send mail to customers", source_coworker_id: null, created_at: "2026-05-04T09:00:00Z" },
  policy: {
    ...{ kind: "sendMessage", tools: [], commands: [], paths: [], read_paths: [], hosts: [] },
    mcp_tools: ["*/send*"],
  },
};
const ATTEMPT = { key: crypto.randomUUID(), revision: 1, source: "0".repeat(64), owner: "ana", at: 0 };

const LIMITS: readonly Partial<HardLimit>[] = [
  {},
  { mode: "ask_first", text: `Ask me before you delete anything in\n~/${"a-very-long-name/".repeat(8)}` },
  { policy: { kind: null, tools: [], commands: [], paths: [], read_paths: [], hosts: [], mcp_tools: [] } },
  { policy: null },
  { policy: null, compile: { ...ATTEMPT, state: "failed", code: "answer" } },
];

/** What a person has written down for their coworkers. */
export const LimitSpecimens = () => (
  <Section title="Limits">
    <ul className="max-w-measure divide-y divide-subtle rounded-lg border border-subtle bg-surface">
      {LIMITS.map((limit, index) => {
        const id = `limit-${index}`;
        return (
          <li key={id} className="p-space-14">
            <LimitRow limit={{ id, record_version: 1, value: { ...LIMIT, ...limit } }} canChange />
          </li>
        );
      })}
    </ul>
  </Section>
);
