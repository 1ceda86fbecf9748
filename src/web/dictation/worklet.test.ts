import { afterEach, expect, it, vi } from "vitest";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.resetModules();
});

/** A processor as the browser makes it, and what it has posted. */
async function openProcessor(sampleRate: number, frameSamples: number) {
  const posted: unknown[] = [];
  const port = { onmessage: (_event: object) => {}, postMessage: (data: unknown) => void posted.push(data) };
  vi.stubGlobal(
    "AudioWorkletProcessor",
    class {
      readonly port = port;
    },
  );
  vi.stubGlobal("registerProcessor", () => {});
  vi.stubGlobal("sampleRate", sampleRate);
  const { MivoDictationProcessor } = await import("./worklet");
  const processor = new MivoDictationProcessor({ processorOptions: { frameSamples } });
  const hear = (...samples: number[]) => processor.process([[Float32Array.from(samples)]]);
  return { hear, posted, drain: () => port.onmessage({ data: "drain" }) };
}

it("hands on frames of one size, and at the end what is left", async () => {
  const { hear, posted, drain } = await openProcessor(16000, 3);
  expect(hear(0, 0.25)).toBe(true);
  expect(hear(0.5, 2)).toBe(true);
  drain();
  expect(posted).toEqual([[0, 0.25, 0.5], [1], "drained"]);
  expect(hear(0)).toBe(false);
});

it.each([
  [48000, [0, 0.375]],
  [16000, [0, 0.125, 0.25, 0.375, 0.5, 0.625]],
  [8000, [0, 0.125, 0.125, 0.25, 0.25, 0.375, 0.375, 0.5, 0.5, 0.625, 0.625]],
])("takes 16000 samples a second out of %i", async (rate, taken) => {
  const { hear, posted, drain } = await openProcessor(rate, 100);
  hear(0, 0.125, 0.25);
  hear(0.375, 0.5, 0.625);
  drain();
  expect(posted[0]).toEqual(taken);
});
