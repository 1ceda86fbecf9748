import type { ModelInfo } from "@mivo/shared/runtime/protocol/harness";
import type { ModelOptions } from "@mivo/shared/runtime/protocol/model-options";
import { useState } from "react";
import { BannerSlot } from "../chat/notices/banner-slot";
import { RefusedNote } from "../chat/screen/refused-note";
import { UserBubble } from "../chat/transcript/user-bubble";
import type { StartFailure } from "../coworkers/start-result";
import { AdvancedEngineDialog } from "../engines/advanced-dialog";
import { NewChatEngineChip } from "../engines/chip-new-chat";
import type { EngineEligibility } from "../engines/eligibility";
import { useI18n } from "../i18n/use-i18n";
import { refusedMessageReason } from "../new-chat/failure-copy";
import { notReadyBanner } from "../new-chat/not-ready";
import { Button } from "../ui/button";
import { Section, Specimens } from "./specimens";

const nothing = () => {};

const MODELS = [
  { id: "big", name: "Big" },
  { id: "small", name: "Small", tier: "low" },
] as const;

const READY: EngineEligibility = {
  forChat: true,
  reason: null,
  limit: null,
  startEngine: "",
  alternatives: ["codex", "cursor"],
  groups: [
    { id: "antigravity", outOfQuota: false, models: MODELS, defaultModel: "big" },
    { id: "codex", outOfQuota: true, models: MODELS, defaultModel: "big" },
  ],
  login: null,
  automaticLogins: [],
  warming: false,
  loadFailed: false,
  reloading: false,
  retryLoad: nothing,
};

const CHIPS: readonly Partial<EngineEligibility>[] = [{}, { loadFailed: true }, { warming: true }];

const loginTo = (name: string) =>
  ({ name, busy: false, label: "engines.signedOut.signIn", start: nothing }) as const;
const loggedOut = { reason: "newChat.ineligible.loggedOut" } as const;
const BLOCKED: readonly (readonly [engine: string, Partial<EngineEligibility>])[] = [
  ["claude", { ...loggedOut, login: loginTo("Claude") }],
  ["claude", { ...loggedOut, login: { ...loginTo("Claude"), busy: true } }],
  ["", { ...loggedOut, automaticLogins: [loginTo("Claude"), loginTo("ChatGPT")] }],
  ["", { reason: "newChat.ineligible.selectionPending" }],
  ["", { reason: "newChat.ineligible.disabled" }],
  ["vibe", { reason: "newChat.ineligible.unhealthy" }],
  [
    "claude",
    { reason: "newChat.ineligible.rateLimited", limit: { engines: ["claude"], resetsAt: 4_102_444_800_000 } },
  ],
];

const REFUSALS: readonly StartFailure[] = [
  {
    ok: false,
    kind: "runtime",
    error: { code: "harness_error", message: "", details: { harness: "claude" } },
  },
  {
    ok: false,
    kind: "runtime",
    error: { code: "login_required", message: "", details: { harness: "claude" } },
  },
  { ok: false, kind: "folder", error: "unavailable" },
  { ok: false, kind: "draft" },
];

const MODEL: ModelInfo = {
  id: "big",
  name: "Big",
  supports_fast: true,
  supported_effort_levels: ["low", "medium", "high"],
  default_effort_level: "medium",
  supported_context_sizes: [200_000, 1_000_000],
};

/** What stands around a message that begins a chat. */
export function NewChatSpecimens() {
  const i18n = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  const [options, setOptions] = useState<ModelOptions>({});
  return (
    <Section title="New chat">
      <Specimens name="Who answers">
        {CHIPS.map((state) => (
          <NewChatEngineChip
            key={JSON.stringify(state)}
            engines={{ ...READY, ...state }}
            agent="Ana"
            engine="antigravity"
            model=""
            failedBody={i18n.text("newChat.engineOptions.failed.body")}
            onChoose={nothing}
          />
        ))}
        <Button variant="secondary" track="chat.advanced.menu" onClick={() => setIsOpen(true)}>
          {i18n.text("chat.advanced.menu")}
        </Button>
      </Specimens>
      <Specimens name="What keeps it from starting">
        {BLOCKED.map(([engine, state]) => (
          <div key={JSON.stringify([engine, state])} className="w-full">
            <BannerSlot
              banner={notReadyBanner(
                i18n,
                { ...READY, ...state },
                { agent: "Ana", engine, isReadOnly: false, onOpenPicker: nothing, onCheckQuota: nothing },
              )}
            />
          </div>
        ))}
      </Specimens>
      <Specimens name="A message that could not start it">
        {REFUSALS.map((failure) => (
          <div key={JSON.stringify(failure)} className="flex w-full flex-col gap-space-16">
            <UserBubble text="Plan the summer menu" />
            <RefusedNote
              agent="Ana"
              reason={refusedMessageReason(i18n, failure, {
                agent: "Ana",
                engine: "claude",
                onRetry: nothing,
                onNewFolder: nothing,
                isConnected: true,
              })}
              onSendAgain={nothing}
              onEdit={nothing}
            />
          </div>
        ))}
      </Specimens>
      {isOpen && (
        <AdvancedEngineDialog
          engine="claude"
          model={MODEL}
          value={options}
          onSave={(changes) => {
            setOptions({ ...options, ...changes });
            return null;
          }}
          onClose={() => setIsOpen(false)}
        />
      )}
    </Section>
  );
}
