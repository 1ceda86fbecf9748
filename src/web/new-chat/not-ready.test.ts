import { expect, it } from "vitest";
import { testPage } from "../device/testing";
import type { EngineEligibility } from "../engines/eligibility";
import "../i18n/testing";
import { getI18n } from "../i18n/use-i18n";
import { notReadyBanner } from "./not-ready";

testPage();
const start = () => {};
const loginTo = (name: string) => ({ name, busy: false, label: "engines.signedOut.signIn", start }) as const;
const loggedOut = { reason: "newChat.ineligible.loggedOut", login: loginTo("Claude") } as const;

it.each<[string, string, Partial<EngineEligibility>, string, readonly string[]]>([
  ["a missing sign-in", "claude", loggedOut, "Ana works through Claude, but", ["Log in to Claude"]],
  [
    "several, where Mivo chooses",
    "",
    { ...loggedOut, login: null, automaticLogins: [loginTo("Claude"), loginTo("ChatGPT")] },
    "Sign-in required for Claude and ChatGPT",
    ["Log in to Claude", "Log in to ChatGPT"],
  ],
  ["an app that is off", "codex", { reason: "newChat.ineligible.disabled" }, "ChatGPT", ["Open AI apps"]],
  ["no app at all", "", { reason: "newChat.ineligible.disabled" }, "No enabled AI app", ["Open AI apps"]],
  [
    "a used-up quota",
    "claude",
    {
      reason: "newChat.ineligible.rateLimited",
      limit: { engines: ["claude"], resetsAt: null },
      alternatives: ["codex"],
    },
    "Claude is out of quota",
    ["Choose another AI app", "Try again"],
  ],
])("has a way out of what keeps a chat from starting: %s", (_, engine, blocked, title, labels) => {
  const engines: EngineEligibility = {
    forChat: true,
    groups: [],
    reason: null,
    limit: null,
    startEngine: "",
    alternatives: [],
    login: null,
    automaticLogins: [],
    warming: false,
    loadFailed: false,
    reloading: false,
    retryLoad: start,
    ...blocked,
  };
  const context = { agent: "Ana", engine, isReadOnly: false, onOpenPicker: start, onCheckQuota: start };
  const banner = notReadyBanner(getI18n(), engines, context);
  const actions = [banner?.action, banner?.extra, ...(banner?.alternatives ?? [])];
  expect(banner?.title).toContain(title);
  expect(actions.flatMap((action) => action?.label ?? [])).toEqual(labels);
});
