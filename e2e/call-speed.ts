import type { Page } from "playwright-core";
import { beginCall, giveMicrophone, talk, untilHeard } from "./calls";
import type { RunningMivo } from "./mivo";
import { samplesOf } from "./speaking";

const ROUNDS = 3;
const QUESTION = "please open the second window and wait for me";
const INTERRUPTION = "well that is enough for today";

/** What a person waits for in a call, in milliseconds. */
interface Waits {
  readonly written: number;
  readonly answered: number;
  readonly silent: number;
}

/** Asks something, and interrupts the answer as soon as it can be heard. */
const measureRound = (page: Page, question: readonly number[], interruption: readonly number[]) =>
  page.evaluate(
    async ([question, interruption]): Promise<Waits> => {
      const frameIn = (test: () => boolean) =>
        new Promise<number>((resolve) => {
          const look = () => (test() ? resolve(performance.now()) : requestAnimationFrame(look));
          look();
        });
      const transcript = () => document.querySelector("[data-virtual-turns]")?.textContent ?? "";
      const meter = () => document.querySelector("[data-in-call] [role=img]");
      const isSpeaking = () => meter()?.ariaLabel?.endsWith("’s voice") === true;
      const isHeard = () =>
        isSpeaking() &&
        [...(meter()?.children ?? [])].some((bar) => new DOMMatrix(getComputedStyle(bar).transform).d > 0.2);

      await window.hearNow(question);
      const saidAt = performance.now();
      const before = transcript();
      const writtenAt = await frameIn(() => transcript() !== before);
      const answeredAt = await frameIn(isHeard);
      const interruptedAt = performance.now();
      const isOver = window.hearNow(interruption);
      const silentAt = await frameIn(() => !isSpeaking());
      await isOver;
      return {
        written: writtenAt - saidAt,
        answered: answeredAt - writtenAt,
        silent: silentAt - interruptedAt,
      };
    },
    [question, interruption] as const,
  );

/** Sound without the silence around it. */
function trimmed(samples: readonly number[]): readonly number[] {
  const isLoud = (sample: number) => Math.abs(sample) > 0.02;
  return samples.slice(samples.findIndex(isLoud), samples.findLastIndex(isLoud) + 1);
}

/** Calls the coworker of a new chat, and tells how long one waits for the other. */
export async function measureCalls({ page }: RunningMivo, folder: string): Promise<void> {
  await page.getByRole("button", { name: "New chat" }).click();
  await page.getByRole("textbox", { name: /Ana/ }).fill("say I am ready.");
  await page.keyboard.press("Enter");
  await page.getByText("I am ready.", { exact: true }).waitFor();
  await giveMicrophone(page);
  await beginCall(page);
  const untilSheListens = () => page.getByRole("status").getByText("Listening…").waitFor();
  // The first words also load the models.
  await talk(page, QUESTION, folder);
  await untilHeard(page);
  await untilSheListens();

  const question = trimmed(samplesOf(QUESTION, folder));
  const interruption = trimmed(samplesOf(INTERRUPTION, folder));
  const rounds: Waits[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    rounds.push(await measureRound(page, question, interruption));
    await untilHeard(page);
    await untilSheListens();
  }
  const summary = (values: readonly number[]) => ({
    "median (ms)": Math.round(values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN),
    "slowest (ms)": Math.round(Math.max(...values)),
  });
  console.log("\nA call with a coworker who answers at once");
  console.table({
    "from the last word, with the pause that ends it, to the text": summary(
      rounds.map((each) => each.written),
    ),
    "from the text to the coworker's voice": summary(rounds.map((each) => each.answered)),
    "from the last word to the coworker's voice": summary(
      rounds.map(({ written, answered }) => written + answered),
    ),
    "from an interruption to silence": summary(rounds.map((each) => each.silent)),
  });
}
