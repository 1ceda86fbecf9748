import type { HardLimit } from "@mivo/shared/records/hard-limit";
import type { LimitProposal } from "@mivo/shared/records/limit-change";
import { LimitChangeList } from "../limits/proposals/card";
import { LimitRow } from "../limits/sections";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { Section } from "./specimens";

const LIMIT: HardLimit = {
  version: 1,
  organization_id: null,
  user_id: null,
  coworker_id: "ana",
  project_id: null,
  text: "Never send mail to customers",
  source_coworker_id: null,
  created_at: "2026-05-04T09:00:00Z",
  policy: {
    kind: "sendMessage",
    tools: [],
    commands: [],
    paths: [],
    read_paths: [],
    hosts: [],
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

const PROPOSAL: LimitProposal = {
  scope: "coworker",
  changes: [
    { kind: "add", text: "Never order anything", mode: "enforced" },
    { kind: "edit", id: "mail", text: "Ask me before you write to customers", mode: "ask_first" },
    { kind: "mode-change", id: "push", mode: "ask_first" },
    { kind: "remove", id: "files" },
    { kind: "remove", id: "gone" },
  ],
};
const BEFORE = [
  null,
  { text: "Never send mail to customers" },
  { text: "Never push" },
  { text: "Never delete files" },
  null,
];

/** What a person has written down for their coworkers, and what those propose. */
export const LimitSpecimens = () => (
  <Section title="Limits">
    <ul className={`${LIST_CARD_CLASSES} max-w-measure`}>
      {LIMITS.map((limit, index) => {
        const id = `limit-${index}`;
        return (
          <li key={id} className="p-space-14">
            <LimitRow limit={{ id, record_version: 1, value: { ...LIMIT, ...limit } }} onEdit={() => {}} />
          </li>
        );
      })}
    </ul>
    <div className="max-w-measure text-small">
      <LimitChangeList proposal={PROPOSAL} captured={BEFORE} />
    </div>
  </Section>
);
