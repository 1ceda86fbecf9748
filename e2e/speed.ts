import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Chat, ChatSchema } from "@mivo/shared/records/chat";
import { type CDPSession, chromium, type Page } from "playwright-core";
import { openBrowser } from "../platform/desktop-host/src/browser/browser";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { installScriptedApps } from "../platform/runtime/src/harness/testing";
import { startServices } from "../platform/services/src/server";
import { READY_MARK } from "../src/web/telemetry/traces";
import { measureCalls } from "./call-speed";
import { connectRuntime } from "./connect-runtime";
import { addLongChat, addLongTurn, addTurns, lastWords } from "./long-chats";
import { addManyChats } from "./many-chats";
import { type RunningMivo, startMivo } from "./mivo";
import { signInWithCoworker } from "./sign-in";
import { measureFirstMessage, measureMemory } from "./use-speed";

// How long a person waits, in the application as it is built for them. It reports and never judges: the numbers
// of one run stand beside each other, since another run may have a busier computer.

const LENGTHS = [20, 500, 2000];
const ROUNDS = 5;
const SCROLLED_FRAMES = 400;
const PIXELS_PER_FRAME = 80;

const sorted = (values: readonly number[]) => values.toSorted((a, b) => a - b);
const share = (values: readonly number[], part: number) =>
  sorted(values)[Math.min(values.length - 1, Math.floor(values.length * part))] ?? Number.NaN;
const median = (values: readonly number[]) => share(values, 0.5);

/** Loads the page anew; how many milliseconds pass until all these words can be read in a part of it. */
async function loadCold(page: Page, part: string, words: readonly string[]): Promise<number> {
  await page.reload({ waitUntil: "commit" });
  // Looked for in each frame: the browser's driver looks twice a second.
  return page.evaluate(
    ([part, words]) =>
      new Promise<number>((resolve) => {
        const look = () => {
          const text = document.querySelector(part)?.textContent ?? "";
          // What was drawn before this frame is on the screen with the next one.
          if (words.every((each) => text.includes(each)))
            requestAnimationFrame(() => resolve(performance.now()));
          else requestAnimationFrame(look);
        };
        look();
      }),
    [part, words] as const,
  );
}

/** Loads the page anew at a chat; how many milliseconds pass until its last answer can be read. */
async function openCold(page: Page, chatId: string, words: string): Promise<number> {
  await page.evaluate((id) => history.replaceState(null, "", `#/chat/${id}`), chatId);
  return loadCold(page, "[data-virtual-turns]", [words]);
}

const CHAT = ":has(> [data-virtual-turns])";
const SIDEBAR = "[data-sidebar-scroller]";

/** Scrolls up from the end at a steady, quick pace; how long each frame took. */
async function scroll(page: Page): Promise<number[]> {
  await page.locator("[data-virtual-turns]").hover();
  await page.mouse.wheel(0, -100);
  return readFrames(page, SCROLLED_FRAMES, CHAT, -PIXELS_PER_FRAME);
}

/** How long each of the next frames takes, while a view is scrolled by so many pixels a frame. */
function readFrames(page: Page, frames: number, scrolled = CHAT, pixelsPerFrame = 0): Promise<number[]> {
  return page.evaluate(
    ([frames, scrolled, pixels]) =>
      new Promise<number[]>((resolve) => {
        const view = document.querySelector(scrolled);
        const times: number[] = [];
        const step = (now: number) => {
          times.push(now);
          if (pixels !== 0) view?.scrollBy(0, pixels);
          if (times.length <= frames) requestAnimationFrame(step);
          else resolve(times.slice(1).map((time, index) => time - (times[index] ?? 0)));
        };
        requestAnimationFrame(step);
      }),
    [frames, scrolled, pixelsPerFrame] as const,
  );
}

async function measureChats({ page }: RunningMivo, chats: ReadonlyMap<number, string>) {
  const openings = new Map(LENGTHS.map((turns) => [turns, [] as number[]]));
  const frames = new Map<number, number[]>();
  // Taken in turns, so that a busy moment of the computer meets all of them.
  for (let round = 0; round <= ROUNDS; round += 1) {
    for (const [turns, id] of chats) {
      const took = await openCold(page, id, lastWords(turns));
      if (round > 0) openings.get(turns)?.push(took);
      if (round === ROUNDS) frames.set(turns, await scroll(page));
    }
  }
  console.log("\nA chat, opened from a cold page until the last answer shows, then scrolled");
  console.table(
    LENGTHS.map((turns) => ({
      turns,
      "open (ms)": Math.round(median(openings.get(turns) ?? [])),
      "slowest (ms)": Math.round(Math.max(...(openings.get(turns) ?? []))),
      "frame, median (ms)": Number(median(frames.get(turns) ?? []).toFixed(1)),
      "frame, 95th percentile (ms)": Number(share(frames.get(turns) ?? [], 0.95).toFixed(1)),
    })),
  );
}

const WRITING_SECONDS = 5;
const PIECES_PER_SECOND = 200;

/** Tells how many milliseconds the page has worked so far. */
async function workClock(devtools: CDPSession): Promise<() => Promise<number>> {
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
  return async () => {
    const { metrics } = await devtools.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
  };
}

/** Has the coworker write a long formatted answer into the open chat, and looks again and again at how the page keeps up. */
async function measureWriting({ page }: RunningMivo) {
  const devtools = await page.context().newCDPSession(page);
  const busyTime = await workClock(devtools);
  await page
    .getByRole("textbox", { name: "Message Ana" })
    .fill(`markdown 1000 times, ${PIECES_PER_SECOND} per second`);
  await page.keyboard.press("Enter");
  await page.getByText("A small report").first().waitFor();
  const rows = [];
  for (let round = 1; round <= ROUNDS; round += 1) {
    const busyBefore = await busyTime();
    const times = await readFrames(page, WRITING_SECONDS * 60);
    const busy = (await busyTime()) - busyBefore;
    await devtools.send("HeapProfiler.collectGarbage");
    const { usedSize } = await devtools.send("Runtime.getHeapUsage");
    rows.push({
      "frame, median (ms)": Number(median(times).toFixed(1)),
      "frame, 95th percentile (ms)": Number(share(times, 0.95).toFixed(1)),
      "work per frame (ms)": Number((busy / times.length).toFixed(1)),
      "memory (MB)": Number((usedSize / 1e6).toFixed(1)),
    });
  }
  console.log(
    `\nAn answer arrives at ${PIECES_PER_SECOND} pieces a second in a chat of ${Math.max(...LENGTHS)} turns`,
  );
  console.table(rows);
}

const TURN_LENGTHS = [10, 10_000];
const STEPS_PER_SECOND = 20;

/** Has the coworker go on with its turn: a short one, and one of many hours. */
async function measureWorking(start: () => Promise<RunningMivo>, runtimeFolder: string, session: string) {
  const rows = [];
  for (const files of TURN_LENGTHS) {
    const words = addLongTurn(runtimeFolder, session, files);
    const mivo = await start();
    const { page } = mivo;
    const took = await openCold(page, session, words);
    // The beginning is read after the end, which is work of another kind.
    await page.waitForTimeout(1000 * WRITING_SECONDS);
    const busyTime = await workClock(await page.context().newCDPSession(page));
    await page
      .getByRole("textbox", { name: "Message Ana" })
      .fill(`${3 * WRITING_SECONDS * STEPS_PER_SECOND} steps, ${STEPS_PER_SECOND} per second`);
    await page.keyboard.press("Enter");
    await page.getByText("Ana is working").waitFor();
    const before = await busyTime();
    await page.waitForTimeout(1000 * WRITING_SECONDS);
    const busy = ((await busyTime()) - before) / WRITING_SECONDS;
    rows.push({
      "steps so far": files,
      "open (ms)": Math.round(took),
      "work per second (ms)": Math.round(busy),
    });
    await mivo.stop();
  }
  console.log(`\nA coworker goes on with its turn, at up to ${STEPS_PER_SECOND} steps a second`);
  console.table(rows);
}

/** When the page last painted, in milliseconds since the epoch. */
const LAST_PAINT = `new Promise((resolve) => {
  new PerformanceObserver((list) => resolve(performance.timeOrigin + list.getEntries().at(-1).startTime))
    .observe({ type: "paint", buffered: true });
})`;

/** An empty window of the same Chromium, with nothing of Mivo. */
async function startEmptyWindow(): Promise<number> {
  const profile = await mkdtemp(join(tmpdir(), "mivo-empty-"));
  const startedAt = Date.now();
  const browser = await openBrowser({
    program: findChromium(process.env),
    profile,
    dumps: join(profile, "crashes"),
    headless: true,
    outOfSight: false,
    devtoolsPort: null,
    switches: [],
    look: null,
    firstPage: "data:text/html,<title>Empty</title><button>Press</button>",
  });
  // The window begins with a document of its own, which ends while it is asked.
  const ask = () => browser.session.send("Runtime.evaluate", { expression: LAST_PAINT, awaitPromise: true });
  const painted = await ask().catch(ask);
  await browser.close();
  await rm(profile, { recursive: true, force: true, maxRetries: 10 });
  return Number(painted.result.value) - startedAt;
}

/** When the first screen was there, in milliseconds since the epoch, and how much of the page was loaded by then. */
const readFirstScreen = ({ page }: RunningMivo) =>
  page.evaluate((mark) => {
    const [ready] = performance.getEntriesByName(mark);
    if (!ready) throw new Error("The page has not told that it is ready");
    const files = performance
      .getEntriesByType("resource")
      .filter((file) => file.name.startsWith(location.origin) && file.startTime < ready.startTime);
    const bytes = files.reduce((sum, file) => sum + (file as PerformanceResourceTiming).decodedBodySize, 0);
    return { at: performance.timeOrigin + ready.startTime, kilobytes: Math.round(bytes / 1000) };
  }, READY_MARK);

async function measureStart(start: () => Promise<RunningMivo>) {
  const empty: number[] = [];
  const whole: number[] = [];
  let kilobytes = 0;
  for (let round = 0; round <= ROUNDS; round += 1) {
    const emptyTook = await startEmptyWindow();
    const startedAt = Date.now();
    const mivo = await start();
    const button = mivo.page.getByRole("button", { name: "New chat" });
    await button.waitFor();
    const firstScreen = await readFirstScreen(mivo);
    await button.click();
    await mivo.stop();
    if (round === 0) continue;
    empty.push(emptyTook);
    whole.push(firstScreen.at - startedAt);
    kilobytes = firstScreen.kilobytes;
  }
  console.log("\nFrom the start of the process until the page answers a click");
  console.table({
    "an empty window": {
      "median (ms)": Math.round(median(empty)),
      "slowest (ms)": Math.round(Math.max(...empty)),
    },
    Mivo: { "median (ms)": Math.round(median(whole)), "slowest (ms)": Math.round(Math.max(...whole)) },
  });
  console.log(`The first screen loads ${kilobytes} kB of the page.`);
}

const MANY = { projects: 200, chats: 3000 };

/** Loads the page anew for somebody who has a great many chats, and scrolls through them in the sidebar. */
async function measureSidebar(mivo: RunningMivo, like: Chat) {
  const { page } = mivo;
  const [project = "", ...chats] = addManyChats(await mivo.runtimeFolder(), like, MANY);
  const starts: number[] = [];
  for (let round = 0; round <= ROUNDS; round += 1) {
    const took = await loadCold(page, SIDEBAR, [project, ...chats]);
    if (round > 0) starts.push(took);
  }
  const frames = await readFrames(page, SCROLLED_FRAMES, SIDEBAR, PIXELS_PER_FRAME);
  console.log(`\nThe sidebar with ${MANY.chats} chats in ${MANY.projects} projects`);
  console.table([
    {
      "from a cold page (ms)": Math.round(median(starts)),
      "frame, median (ms)": Number(median(frames).toFixed(1)),
      "frame, 95th percentile (ms)": Number(share(frames, 0.95).toFixed(1)),
    },
  ]);
}

/** What can be measured by itself, in the order in which it is. */
const PARTS = ["first-message", "chats", "memory", "working", "writing", "start", "call", "sidebar"] as const;

/** Measures the parts that are named, or all of them. */
export async function measureSpeed(named: readonly string[]): Promise<void> {
  const unknown = named.filter((name) => !PARTS.some((part) => part === name));
  if (unknown.length > 0) throw new Error(`There is no ${unknown.join(", ")}, only ${PARTS.join(", ")}`);
  const isAsked = (part: (typeof PARTS)[number]) => named.length === 0 || named.includes(part);

  const folder = await mkdtemp(join(tmpdir(), "mivo-speed-"));
  Object.assign(process.env, await installScriptedApps(folder));
  // Few people have it set. With it every program in Node first reads all certificates, which takes it 40 ms.
  delete process.env.NODE_EXTRA_CA_CERTS;
  const services = await startServices();
  const browser = await chromium.launch({ executablePath: findChromium(process.env) });
  const start = () => startMivo({ data: join(folder, "data"), services: services.origin });
  let mivo = await start();
  try {
    await signInWithCoworker(mivo, browser, "Ana");
    // The other parts need the chat that this one begins.
    await measureFirstMessage(mivo.page);

    const runtime = await connectRuntime(mivo.page);
    const runtimeFolder = await mivo.runtimeFolder();
    const { records } = await runtime.call("records_list", { collection: "chats" });
    const like = ChatSchema.parse((records as { value: unknown }[])[0]?.value);
    if (isAsked("chats")) {
      const chats = new Map<number, string>();
      for (const turns of LENGTHS) chats.set(turns, await addLongChat(runtime, runtimeFolder, like, turns));
      await measureChats(mivo, chats);
    }
    if (isAsked("memory")) await measureMemory(mivo.page, runtime, runtimeFolder, like);
    runtime.client.close();
    await mivo.stop();

    const restart = async () => {
      mivo = await start();
      return mivo;
    };
    if (isAsked("working")) await measureWorking(restart, runtimeFolder, like.active_session_id);
    if (isAsked("writing")) {
      // Only a chat that a coworker began can go on.
      const longest = Math.max(...LENGTHS);
      addTurns(runtimeFolder, longest, like.active_session_id);
      mivo = await start();
      await openCold(mivo.page, like.active_session_id, lastWords(longest));
      await measureWriting(mivo);
      await mivo.stop();
    }
    if (isAsked("start")) await measureStart(restart);

    mivo = await start();
    // The tests' own voice speaks on Linux alone.
    if (isAsked("call") && process.platform === "linux") await measureCalls(mivo, folder);
    if (isAsked("sidebar")) await measureSidebar(mivo, like);
  } finally {
    await mivo.stop();
    await Promise.all([browser.close(), services.close()]);
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  }
}
