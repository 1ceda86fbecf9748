import { expect, it } from "vitest";
import { limitsWaitingBanner } from "./first-message-limits";

it.each([
  ["tries again to find the AI app", "failed", "limits", "limits.compile.title", "common.tryAgain"],
  ["only waits while it is looked for", "waiting", "limits", "chat.limitsWaiting.title", undefined],
  ["tells of a first message that was kept back", null, "limits", "chat.limitsWaiting.title", undefined],
  ["says nothing of other deliveries", null, "quota", undefined, undefined],
] as const)("%s", (_, discovery, firstDelivery, title, action) => {
  const facts = { agent: "Ana", discovery, firstDelivery, onRetry: () => {} };
  const banner = limitsWaitingBanner((key) => key, facts);
  expect(banner?.title).toBe(title);
  expect(banner?.action?.label).toBe(action);
});
