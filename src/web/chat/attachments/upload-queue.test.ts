import type { Attachment } from "@mivo/shared/records/attachment";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { expect, it, vi } from "vitest";
import type { AttachmentTransport, Transfer } from "./transport";
import { createUploadQueue, type UploadState } from "./upload-queue";

const MIB = 1_048_576;
const text = (name = "a.txt", size = 1) => new File([new Uint8Array(size)], name, { type: "text/plain" });
const picture = (name: string) => new File(["p"], name, { type: "image/png" });

/** A queue whose transfers end when the test says so. */
function startQueue({ limit = MIB, anyType = true }: Partial<AttachmentTransport> = {}) {
  const attached: Attachment[] = [];
  const ends = new Map<string, { end: (result: Transfer) => void; fail: (error: unknown) => void }>();
  const transport: AttachmentTransport = {
    limit,
    anyType,
    transfer: (file) => new Promise((resolve, reject) => ends.set(file.name, { end: resolve, fail: reject })),
  };
  const queue = createUploadQueue({
    attached: () => attached,
    attach: (_id, item) => void attached.push(item),
    transport: async () => transport,
    localItem: async ({ name }) =>
      name === "folder" ? { kind: "folder", target: "/home/ana/folder" } : null,
    thumbnail: async () => null,
  });
  const add = (files: readonly File[]) => queue.add(files.map((file) => ({ id: file.name, file })));
  const states = (): Record<string, UploadState> =>
    Object.fromEntries(queue.uploads.getSnapshot().map(({ file, state }) => [file.name, state]));
  const settle = async (name: string, act: (transfer: NonNullable<ReturnType<typeof ends.get>>) => void) => {
    const transfer = await vi.waitFor(() => ends.get(name) ?? expect.fail(`${name} is not on its way`));
    ends.delete(name);
    act(transfer);
  };
  const arrive = (name: string) => {
    const kind = name.endsWith(".png") ? "image" : "document";
    const attachment = { id: `att_${newUuidV7()}`, kind, media_type: "x/y" } as const;
    return settle(name, ({ end }) => end({ ok: true, attachment }));
  };
  return { queue, add, attached, states, settle, arrive };
}

it("brings two files at a time, and leaves out what was taken back meanwhile", async () => {
  const { queue, add, attached, states, settle, arrive } = startQueue();
  add(["one", "two", "three"].map((name) => text(name)));
  expect(states()).toEqual({ one: "preparing", two: "preparing", three: "waiting" });
  await arrive("one");
  await vi.waitFor(() => expect(states()).toEqual({ two: "preparing", three: "preparing" }));
  queue.remove("two");
  await arrive("two");
  await arrive("three");
  await vi.waitFor(() => expect(states()).toEqual({}));
  expect(attached.map(({ target }) => target)).toEqual(["one", "three"]);

  add([text("four")]);
  await settle("four", ({ fail }) => fail(new Error("lost")));
  await vi.waitFor(() => expect(states()).toEqual({ four: { refused: "failed" } }));
});

it("takes ten pictures, and the next one as soon as there is room", async () => {
  const { queue, add, attached, states, arrive } = startQueue();
  const names = Array.from({ length: 11 }, (_, index) => `${index}.png`);
  add(names.map(picture));
  for (const name of names.slice(0, 10)) await arrive(name);
  await vi.waitFor(() => expect(states()).toEqual({ "10.png": { refused: "tooMany" } }));
  attached.pop();
  queue.roomMade();
  await arrive("10.png");
  await vi.waitFor(() => expect(attached).toHaveLength(10));
});

const gone = new DOMException("The file is gone", "NotFoundError");
const refused = (code: "invalid_params" | "value_too_large", reason = "") =>
  ({ ok: false, refusal: { code, message: "No", details: { reason } } }) as const;
type Settled = (transfer: { end: (result: Transfer) => void; fail: (error: unknown) => void }) => void;

it.each<[what: string, file: File, settled: Settled | null, refused: string]>([
  ["an empty file", text("a.txt", 0), null, "empty"],
  ["a file over the limit", text("a.txt", MIB + 1), null, "tooLarge"],
  ["a file that is gone", text(), ({ fail }) => fail(gone), "gone"],
  [
    "a full disk",
    text(),
    ({ end }) =>
      end({
        ok: false,
        refusal: { code: "out_of_resources", message: "No", details: { resource: "disk" } },
      }),
    "diskFull",
  ],
  ["an upload that waited too long", text(), ({ end }) => end({ ok: false, refusal: "expired" }), "expired"],
  [
    "a broken picture",
    picture("a.png"),
    ({ end }) => end(refused("invalid_params", "attachment_type_mismatch")),
    "typeMismatch",
  ],
  [
    "a HEIC photo",
    new File(["h"], "a.heic"),
    ({ end }) => end(refused("invalid_params", "attachment_format_unsupported")),
    "heic",
  ],
])("says what is wrong with %s", async (_, file, settled, reason) => {
  const { add, states, settle } = startQueue();
  add([file]);
  if (settled) await settle(file.name, settled);
  await vi.waitFor(() => expect(states()).toEqual({ [file.name]: { refused: reason } }));
});

it("attaches a folder by its place, and refuses a type that an older Runtime does not take", async () => {
  const { add, attached, states } = startQueue({ anyType: false });
  add([new File([], "folder"), text("a.txt")]);
  await vi.waitFor(() => expect(states()).toEqual({ "a.txt": { refused: "wrongType" } }));
  expect(attached).toEqual([{ kind: "folder", target: "/home/ana/folder" }]);
});
