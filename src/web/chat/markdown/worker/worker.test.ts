/*
 * Checks the worker's parts without a real worker: the cutting of markdown, the timed trial, the
 * CSV blocks and the page's side of the exchange. Time is faked throughout the trial and most CSV
 * cases by a clock that stands still or that only drawing moves, so totals can be compared
 * exactly. The page's side gets a fake worker whose messages the test sends by hand.
 */
import { describe, expect, it, vi } from "vitest";
import { renderMarkdownBlocks } from "../worker-client";
import { splitMarkdownBlocks } from "./blocks";
import { probeRenderBudget } from "./budget";
import { chunkCsv, parseCsv } from "./csv";
import type { MarkdownWorkerRequest } from "./messages";

const request = (text: string): MarkdownWorkerRequest => ({
  text,
  footnotes: "Notes",
  backReference: "Back {n}",
  localFiles: true,
});
const none = () => {};

describe("splitMarkdownBlocks", () => {
  const paragraph = `${"x".repeat(100)}\n\n`;

  it("leaves a short text whole and packs a long one at its paragraphs", () => {
    expect(splitMarkdownBlocks(paragraph.repeat(10))).toEqual([paragraph.repeat(10)]);
    // A paragraph has 102 characters: 20 of them make 2040 and still fit, while the 21st would
    // make 2142.
    expect(splitMarkdownBlocks(paragraph.repeat(30))).toEqual([paragraph.repeat(20), paragraph.repeat(10)]);
  });

  it("gives every chunk the link targets", () => {
    const chunks = splitMarkdownBlocks(`[a]: /x\n\n${paragraph.repeat(30)}`);
    expect(chunks.length).toBeGreaterThan(1);
    // The newline at the end comes from the blank line after the definition, which is collected
    // with it.
    expect(chunks.every((chunk) => chunk.endsWith("\n\n[a]: /x\n"))).toBe(true);
  });

  it.each([
    ["code", "```\n", "a\n\n", "```\n"],
    ["a list", "", "- a\n\n", ""],
    ["a quote", "", "> a\n\n", ""],
    ["indented lines", "- a\n\n", "  a\n\n", ""],
  ])("never cuts %s", (_, start, line, end) => {
    // The 700 list items alone make 3500 characters, well above the limit, so one chunk means that
    // no place to cut was found.
    expect(splitMarkdownBlocks(start + line.repeat(700) + end)).toHaveLength(1);
  });
});

describe("the trial", () => {
  /** A clock that only drawing moves. */
  const trial = (text: string, cost: (piece: string) => number) => {
    let now = 0;
    const progress = vi.fn();
    const reply = probeRenderBudget(
      request(text),
      progress,
      () => now,
      (props) => {
        now += cost(props.text);
      },
    );
    // Counts tries, not different pieces: progress is called before each measurement, repeated
    // ones included.
    return { ...reply, pieces: progress.mock.calls.length };
  };
  const code = `\`\`\`ts\n${"a\n".repeat(300)}\`\`\``;

  // A time of 75 passes at once, while 76 is measured five times, which makes 380 in all. The last
  // case draws the whole code block once for 350 and then its three pieces for 10 each: 380 in
  // four tries. Its maximum is 10, because a whole block that passes is not counted there.
  it.each([
    ["a text within all limits", "text", () => 75, { blocks: ["text"], maximum: 75, total: 75, pieces: 1 }],
    ["a slow piece", "text", () => 76, { blocks: null, maximum: 76, total: 380, pieces: 5 }],
    [
      "a long code block that is too slow as a whole",
      code,
      () => 351,
      { blocks: null, maximum: 351, total: 1755, pieces: 5 },
    ],
    [
      "one whose pieces are fast enough",
      code,
      (piece: string) => (piece === code ? 350 : 10),
      { blocks: [code], maximum: 10, total: 380, pieces: 4 },
    ],
  ])("%s", (_, text, cost, expected) => {
    expect(trial(text, cost)).toEqual(expected);
  });

  it("forgives a piece that was slow at first", () => {
    let tries = 0;
    // Four tries take 200 and the fifth, the last one allowed, takes 5. The least time counts.
    expect(trial("text", () => (tries++ < 4 ? 200 : 5))).toMatchObject({ blocks: ["text"], maximum: 5 });
  });

  it("gives up on a document that takes too long in all, or that cannot be drawn", () => {
    // Two of these paragraphs do not fit in one chunk, so each is drawn alone. After 71 pieces the
    // clock stands at 4970, after 72 at 5040, which is over the total.
    expect(trial(`${"x".repeat(2040)}\n\n`.repeat(100), () => 70)).toMatchObject({
      blocks: null,
      pieces: 72,
    });
    expect(
      trial("text", () => {
        throw new Error("broken");
      }).blocks,
    ).toBeNull();
  });
});

describe("CSV", () => {
  // Covers a byte order mark, doubled quotes, a line break inside quotes, an empty line, a
  // separator at the very end and a lone carriage return. In the Norwegian case the quoted comma
  // is left out of the count, so the semicolon wins and "1,50" stays one field.
  it.each([
    [
      "a,b\r\nc,d\r\n",
      [
        ["a", "b"],
        ["c", "d"],
      ],
    ],
    ['\ufeff"a ""b"", c"\n\n"x\ny",', [['a "b", c'], [""], ["x\ny", ""]]],
    ['a\r""', [["a"], [""]]],
    [
      '"Navn, by";Beløp\nOda;1,50',
      [
        ["Navn, by", "Beløp"],
        ["Oda", "1,50"],
      ],
    ],
    ["", []],
  ])("%j", (text, rows) => {
    expect(parseCsv(text)).toEqual(rows);
  });

  it.each(['"a"b', 'a"b', '"a', '"a" ,b'])("refuses %j", (text) => {
    expect(() => parseCsv(text)).toThrow("invalid_csv");
    expect(chunkCsv(text, none).blocks).toBeNull();
  });

  // The clock stands still, so only the estimated cost and the size limits decide. A refused file
  // gives undefined here, since its blocks are null.
  const blocksOf = (text: string) => chunkCsv(text, none, () => 0).blocks?.map((block) => JSON.parse(block));

  it("starts with a block for the header", () => {
    expect(blocksOf("a,b\r\nc\r\n")).toEqual([
      { columns: 2, header: true, rows: [["a", "b"]] },
      { columns: 2, header: false, rows: [["c"]] },
    ]);
    expect(blocksOf("")).toEqual([{ columns: 0, header: true, rows: [] }]);
  });

  it("forgives a block that was slow at first", () => {
    let now = 0;
    const costs = [200, 5];
    const reply = chunkCsv(
      "a",
      none,
      () => now,
      () => {
        now += costs.shift() ?? 0;
      },
    );
    expect(reply).toMatchObject({ blocks: [expect.any(String)], maximum: 5 });
  });

  it("keeps blocks small, and refuses a file whose single row is too much", () => {
    // One comma fewer than the columns gives a row of that many empty fields.
    const file = (columns: number, rows: number) => `${",".repeat(columns - 1)}\n`.repeat(rows);
    // A row of 100 cells is estimated at 14 ms: five rows cost 70, a sixth would make 84. The
    // header row stands alone, which leaves 11 rows as 5, 5 and 1.
    expect(blocksOf(file(100, 12))?.map(({ rows }) => rows.length)).toEqual([1, 5, 5, 1]);
    // 535 cells cost 74.9 ms and just fit; 536 cost 75.04 and do not.
    expect(blocksOf(file(535, 2))).toHaveLength(2);
    expect(blocksOf(file(536, 2))).toBeUndefined();
  });
});

describe("the page's side", () => {
  function fakeWorker() {
    let reply: (message: unknown) => void = none;
    const terminate = vi.fn();
    const create = () => ({
      receive(onMessage: (message: unknown) => void) {
        reply = onMessage;
        return none;
      },
      send: none,
      terminate,
    });
    // Looks up `reply` at the time of the call, because `receive` replaces it only once the page
    // listens.
    return { create, terminate, reply: (message: unknown) => reply(message) };
  }

  it.each([
    ["blocks", { blocks: ["a"], total: 1 }, ["a"]],
    ["none", { blocks: null }, null],
    ["something else", { blocks: "a" }, null],
  ])("ends the worker after its answer: %s", async (_, message, expected) => {
    const worker = fakeWorker();
    const blocks = renderMarkdownBlocks(request("a"), new AbortController().signal, worker.create);
    worker.reply(message);
    expect(await blocks).toEqual(expected);
    expect(worker.terminate).toHaveBeenCalledOnce();
  });

  it("waits for the worker to start, and while it gives signs of life, but not for ever", async () => {
    vi.useFakeTimers();
    try {
      const worker = fakeWorker();
      const ended = vi.fn();
      const signal = new AbortController().signal;
      void renderMarkdownBlocks(request("a"), signal, worker.create).then(ended);
      // No time limit runs before the first sign of life, so these ten seconds do not count.
      await vi.advanceTimersByTimeAsync(10_000);
      for (let second = 0; second <= 6; second += 1) {
        worker.reply({ progress: true });
        await vi.advanceTimersByTimeAsync(second < 6 ? 1000 : 0);
      }
      expect(ended).not.toHaveBeenCalled();
      // The last sign came only 500 ms ago, less than the one-second gaps survived before, so it
      // is the limit on the whole lifetime that ends this one.
      await vi.advanceTimersByTimeAsync(500);
      expect(ended).toHaveBeenCalledWith(null);

      const silentWorker = fakeWorker();
      const silent = renderMarkdownBlocks(request("a"), signal, silentWorker.create);
      silentWorker.reply({ progress: true });
      // Here a single sign is followed by silence, so the shorter deadline ends the wait.
      await vi.advanceTimersByTimeAsync(1500);
      expect(await silent).toBeNull();
    } finally {
      vi.useRealTimers();
    }
  });

  it("stops when nobody wants the answer any more", async () => {
    const worker = fakeWorker();
    const abort = new AbortController();
    const blocks = renderMarkdownBlocks(request("a"), abort.signal, worker.create);
    abort.abort();
    expect(await blocks).toBeNull();
    expect(worker.terminate).toHaveBeenCalledOnce();
  });
});
