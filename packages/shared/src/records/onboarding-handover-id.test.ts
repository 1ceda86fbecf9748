import { expect, it } from "vitest";
import { onboardingHandoverId } from "./onboarding-handover-id";

it.each([
  [["ses_a", "ses_a:3", "move", "ses_a"], "6d126a10-8eba-8350-8906-f8e0b043ed81"],
  [["Blåbær “1”", ""], "2d4ba649-3376-86e3-b7aa-5c036aebbb85"],
])("gives %j the same id for ever", async (parts, id) => {
  expect(await onboardingHandoverId(...parts)).toBe(id);
});
