import { expect, it } from "vitest";
import { voiceForCall } from "./call-needs";
import { EMPTY_VOICE_STATUS, type VoiceStatus } from "./contract";

const loading = { phase: "downloading", size: 9, downloaded: 4 } as const;

it.each<[string, Partial<VoiceStatus>, number, object]>([
  ["is there", { installed: ["Heart"], installedBytes: 7 }, 0, { phase: "ready", size: 7, downloaded: 7 }],
  ["is missing", { installed: ["Ingrid"] }, 5, { phase: "none", size: 5, downloaded: 0 }],
  ["is on its way", { ...loading, voice: "Heart" }, 0, loading],
  ["waits behind another", { ...loading, voice: "Ingrid" }, 5, { phase: "none", size: 5, downloaded: 0 }],
  [
    "did not fit",
    { ...loading, phase: "failed", voice: "Heart", error: "space" },
    9,
    { ...loading, phase: "failed", error: "space" },
  ],
  [
    "failed, and takes more by now",
    { ...loading, phase: "failed", voice: "Heart", error: "network" },
    12,
    { phase: "none", size: 12, downloaded: 0 },
  ],
])("tells what a call lacks whose voice %s", async (_name, changes, needed, part) => {
  expect(
    await voiceForCall({ ...EMPTY_VOICE_STATUS, ...changes }, ["Heart", "Puck"], async () => needed),
  ).toEqual(part);
});
