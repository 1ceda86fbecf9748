import { beforeEach, expect, it } from "vitest";
import {
  clearInstallDiagnostics,
  installDiagnosticText,
  noteProbeTimedOut,
  setInstallDiagnostic,
} from "./install-diagnostic";

beforeEach(clearInstallDiagnostics);

it("lists the AI apps in the order in which they were first installed, within a report's limit", () => {
  expect(installDiagnosticText()).toBeUndefined();
  setInstallDiagnostic("codex", "first");
  setInstallDiagnostic("claude", "second");
  setInstallDiagnostic("codex", "third");
  expect(installDiagnosticText()).toBe("codex: third\nclaude: second");
  setInstallDiagnostic("codex", "x".repeat(5000));
  expect(installDiagnosticText()).toHaveLength(4096);
  setInstallDiagnostic("codex");
  expect(installDiagnosticText()).toBe("claude: second");
});

it.each<[said: string | undefined, probes: readonly (boolean | undefined)[], text: string]>([
  [undefined, [undefined], "\nprobe_timed_out=unknown"],
  [undefined, [false], "\nprobe_timed_out=false"],
  ["npm failed", [false, undefined], "npm failed\nprobe_timed_out=unknown"],
  ["npm failed", [true, false, undefined], "npm failed\nprobe_timed_out=true"],
  ["y".repeat(4096), [true, false], `${"y".repeat(4000)}\nprobe_timed_out=true`],
])("keeps that a look for the app ran out of time", (said, probes, text) => {
  setInstallDiagnostic("codex", said);
  for (const timedOut of probes) noteProbeTimedOut("codex", timedOut);
  expect(installDiagnosticText()).toBe(`codex: ${text}`);
});
