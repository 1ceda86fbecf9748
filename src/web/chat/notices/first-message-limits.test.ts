import { expect, it } from "vitest";
import { limitsWaitingBanner } from "./first-message-limits";

it.each([
  ["tries again to find the AI app", "failed", "limits.compile.title", "common.tryAgain"],
  ["only waits while it is looked for", "waiting", "chat.limitsWaiting.title", undefined],
  ["says nothing of limits that are there", null, undefined, undefined],
] as const)("%s", (_, discovery, title, action) => {
  const facts = { agent: "Ana", discovery, onRetry: () => {} };
  const banner = limitsWaitingBanner((key) => key, facts);
  expect(banner?.title).toBe(title);
  expect(banner?.action?.label).toBe(action);
});
