import type { ReadMark } from "@mivo/shared/records/tools";
import { beforeEach, expect, it, vi } from "vitest";
import { createReadMarkQueue } from "./read-marks";
import type { RecordRow } from "./records";

const NOW = 1000;
type MarkedValue = { readonly last_read_at?: number | null | undefined };
type Chat = RecordRow<"chats">;
const row = (fields: Partial<Chat["value"]>) => ({
  id: "c",
  value: { archived: false, ...fields } as Chat["value"],
});

let chats: Chat[];
let writes: { at: unknown; mark: ReadMark; end: (saved: boolean) => Promise<void> }[];
let queue: ReturnType<typeof createReadMarkQueue>;
beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  chats = [row({ last_read_at: 50 })];
  writes = [];
  const save = (
    _table: unknown,
    _id: string,
    { last_read_at: at }: MarkedValue,
    _base: unknown,
    mark: ReadMark,
  ) =>
    new Promise<boolean>((resolve) => {
      const end = async (saved: boolean) => {
        if (saved) chats = [row({ last_read_at: at ?? undefined })];
        resolve(saved);
        await vi.advanceTimersByTimeAsync(0);
      };
      writes.push({ at, mark, end });
    });
  queue = createReadMarkQueue({ chats: () => chats, threads: () => [] }, save);
  return () => void vi.useRealTimers();
});
const written = () => writes.map(({ at }) => at);

it("folds marks that come during a write into one more", async () => {
  queue.save("chats", "c", { at: 2000 });
  queue.save("chats", "c", { at: 3000 });
  queue.save("chats", "c", { at: 2500 });
  expect(writes[0]?.mark.position().at).toBe(3000);
  await writes[0]?.end(true);
  await writes[1]?.end(true);
  expect(written()).toEqual([2000, 3000]);
});

it("writes only marks that are news, and of open chats", () => {
  queue.save("chats", "c", { at: 50 });
  queue.save("chats", "gone", { at: 60 });
  chats = [row({ archived: true })];
  queue.save("chats", "c", { at: 60 });
  expect(written()).toEqual([]);
  chats = [row({})];
  queue.save("chats", "c", null);
  expect(written()).toEqual([NOW]);
});

it("starts anew after a failed write, and ends the one of a chat that is archived", async () => {
  queue.save("chats", "c", { at: 60 });
  await writes[0]?.end(false);
  queue.save("chats", "c", { at: 60 });
  expect(written()).toEqual([NOW, NOW]);
  chats = [row({ archived: true })];
  queue.cancelGone("chats");
  expect(writes[1]?.mark.signal.aborted).toBe(true);
});
