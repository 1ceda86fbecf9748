import type { Page } from "playwright-core";
import { samplesOf } from "./speaking";

declare global {
  interface Window {
    /** Has the page's microphone hear this sound; settles when it is over. */
    hearNow(samples: readonly number[]): Promise<void>;
    unplugMicrophone(): void;
  }
}

/** Gives the page a microphone that hears what a test says, when it says it. */
export async function giveMicrophone(page: Page): Promise<void> {
  await page.evaluate(() => {
    const context = new AudioContext();
    const microphone = context.createMediaStreamDestination();
    navigator.mediaDevices.getUserMedia = async () => {
      const stream = microphone.stream.clone();
      window.unplugMicrophone = () => {
        for (const track of stream.getTracks()) track.dispatchEvent(new Event("ended"));
      };
      for (const track of stream.getAudioTracks()) {
        const settings = track.getSettings();
        // It hears nothing of the page's own sound, like one that takes that out.
        track.getSettings = () => ({ ...settings, echoCancellation: true });
      }
      return stream;
    };
    window.hearNow = async (samples) => {
      await context.resume();
      const buffer = new AudioBuffer({ length: samples.length, sampleRate: 16_000 });
      buffer.copyToChannel(Float32Array.from(samples), 0);
      const source = new AudioBufferSourceNode(context, { buffer });
      source.connect(microphone);
      const isOver = new Promise((resolve) => source.addEventListener("ended", resolve, { once: true }));
      source.start();
      await isOver;
    };
  });
}

/** Says these words into the page's microphone. */
export const talk = (page: Page, words: string, folder: string): Promise<void> =>
  page.evaluate((samples) => window.hearNow(samples), samplesOf(words, folder));

/** Calls the open chat's coworker, and downloads what that takes. Settles once the person is heard. */
export async function beginCall(page: Page): Promise<void> {
  await page.getByRole("button", { name: /^Call / }).click();
  const dialog = page.getByRole("dialog");
  await page.getByRole("button", { name: "End call" }).or(dialog).first().waitFor();
  if (await dialog.isVisible()) await dialog.getByRole("button", { name: /^Download/ }).click();
  await page.getByRole("status").getByText("Listening…").waitFor();
}

/** Waits until the coworker's voice can be heard. */
export const untilHeard = (page: Page): Promise<void> =>
  page.getByRole("img", { name: /’s voice$/ }).evaluate(
    (meter) =>
      new Promise<void>((resolve) => {
        const look = () => {
          const levels = [...meter.children].map((bar) => new DOMMatrix(getComputedStyle(bar).transform).d);
          if (Math.max(...levels) > 0.3) resolve();
          else requestAnimationFrame(look);
        };
        look();
      }),
  );
