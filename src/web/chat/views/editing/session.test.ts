/*
 * Runs the edit session against a file held in memory, without React. The fake api reads and
 * writes one string, and a test can change that string, lose answers or hold them back. Tests call
 * the session's actions, let the pending promises settle, and then compare the state with the
 * file. Most care goes to the order of events: what happens when the file, the draft or the
 * connection changes while a request is under way.
 */
import { expect, it } from "vitest";
import type { DecodedSnapshot, EditPublishOutcome, EditSnapshotOutcome, ViewEditApi } from "../api";
import { createViewEdit } from "./session";
import { hasUnsavedEdit } from "./state";

/** A file that a coworker writes too, and a Runtime whose answers may get lost. */
function createNote(text = "one") {
  let file = text;
  let isReached = true;
  let asked = 0;
  /** Lets an answer wait until it is called. */
  let held: Promise<void> = Promise.resolve();
  // The version is made from the text, so "one" is always "v one", and writing the same text again
  // is no change.
  const snapshot = (): DecodedSnapshot => ({
    text: file,
    version: `v ${file}`,
    bytes: file.length,
    lineEnding: "none",
    bom: false,
  });
  const edit: ViewEditApi = {
    async snapshot() {
      asked += 1;
      // The value is fixed before the wait below, so a held answer tells of the file as it was
      // when asked.
      const value: EditSnapshotOutcome = file.includes("\r")
        ? { state: "unavailable", reason: "unsupported_line_endings" }
        : { state: "ready", snapshot: snapshot() };
      await held;
      return isReached ? { ok: true, value } : { ok: false, reason: "offline" };
    },
    async publish(_mountId, version, next) {
      await held;
      let value: EditPublishOutcome = { state: "refused", reason: "changed" };
      // Compared after the wait, and with the file as it is then: a save based on "v one" is
      // refused once the file holds "theirs".
      if (version === snapshot().version) {
        file = next;
        value = { state: "saved", written: true, snapshot: snapshot() };
      }
      // When unreached, the file may already have been written; only the answer is lost.
      return { ok: true, value: isReached ? value : { state: "unconfirmed", reason: "unknown" } };
    },
  };
  const run = createViewEdit();
  run.follow({ mountId: "m", edit });
  return {
    run,
    edit,
    state: () => run.getSnapshot().state,
    file: () => file,
    asked: () => asked,
    write(next: string) {
      file = next;
      run.fileChanged();
    },
    reach(reached: boolean) {
      isReached = reached;
    },
    hold() {
      // The promise runs its function at once, so `release` is the real one by the time it is
      // returned.
      let release = () => {};
      held = new Promise((resolve) => {
        release = resolve;
      });
      return release;
    },
  };
}

/**
 * An immediate runs after the promise callbacks that are already queued, and those that they queue
 * in turn.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

async function edited(text: string) {
  const note = createNote();
  note.run.setMode("edit");
  // Input is ignored until the file was read and the mode is "edit", so the reading has to finish
  // first.
  await settle();
  note.run.input(text);
  return note;
}

it("reads a note once the person wants to edit it, and saves what they wrote", async () => {
  const note = createNote();
  await settle();
  expect(note.asked()).toBe(0);
  note.run.setMode("edit");
  await settle();
  expect(note.state()).toMatchObject({ mode: "edit", status: "ready", draft: "one" });
  note.run.input("mine");
  note.run.save();
  // Nothing may be lost to a discard that comes too late.
  note.run.cancel();
  await settle();
  expect(note.file()).toBe("mine");
  expect(note.state()).toMatchObject({ mode: "preview", draft: "mine", notice: null });
});

it("keeps the draft and the file apart when a coworker wrote meanwhile", async () => {
  const note = await edited("mine");
  note.write("theirs");
  await settle();
  expect(note.state()).toMatchObject({ conflict: true, draft: "mine" });
  // Does nothing, as a draft in conflict cannot be saved; the file still holds "theirs" below.
  note.run.save();
  note.run.openLatest();
  await settle();
  expect(note.state()).toMatchObject({ draft: "mine", latest: { text: "theirs" } });
  expect(note.file()).toBe("theirs");
  note.run.closeLatest();
  // The person takes their own change back.
  note.run.input("one");
  // The draft equals its base "one" again, which marks the conflict as stale. The file is read
  // once more, and with nothing unsaved its text becomes the draft.
  await settle();
  expect(note.state()).toMatchObject({ mode: "edit", conflict: false, draft: "theirs" });
});

it("finds a conflict that nobody told of when it saves", async () => {
  const note = await edited("mine");
  note.write("theirs");
  // Goes out before the reading that `write` began has answered, so it still carries "v one" and
  // is refused as changed.
  note.run.save();
  await settle();
  expect(note.state()).toMatchObject({ mode: "edit", conflict: true, draft: "mine" });
  expect(note.file()).toBe("theirs");
});

it("sees no conflict where the file is still the same", async () => {
  const note = await edited("mine");
  note.run.fileChanged();
  await settle();
  expect(note.state()).toMatchObject({ conflict: false, draft: "mine" });
});

it("does not replace what the person writes while the file is read again", async () => {
  const note = await edited("one");
  const release = note.hold();
  note.write("theirs");
  // The reading began with nothing unsaved, but its answer is compared with the draft as it is on
  // arrival, and so ends in a conflict.
  note.run.input("one and more");
  release();
  await settle();
  expect(note.state()).toMatchObject({ conflict: true, draft: "one and more" });
});

it("finds out whether a text was saved whose answer got lost", async () => {
  const note = await edited("mine");
  note.reach(false);
  note.run.save();
  await settle();
  expect(note.state()).toMatchObject({ draft: "mine", notice: { kind: "unconfirmed" } });
  // Following an equal target again would return early. Going through null makes the session
  // compare: the file now holds "mine", the same as the draft, so it becomes the base and the
  // notice goes.
  note.run.follow(null);
  note.reach(true);
  note.run.follow({ mountId: "m", edit: note.edit });
  await settle();
  expect(note.state()).toMatchObject({ draft: "mine", notice: null, conflict: false });
  expect(hasUnsavedEdit(note.state())).toBe(false);
});

it("saves to what the text was read from alone", async () => {
  const note = await edited("mine");
  note.run.follow({ mountId: "other", edit: note.edit });
  // Returns without a notice, since the target is not the one that the draft was read from.
  note.run.save();
  await settle();
  expect([note.file(), note.state().draft]).toEqual(["one", "mine"]);
  note.run.follow(null);
  note.run.save();
  // No settling is needed: without a target, `save` fails before its first await.
  expect(note.state()).toMatchObject({ draft: "mine", notice: { kind: "failed", reason: "offline" } });
});

it("takes up an edit that was left unsaved, also where the file is another one by now", async () => {
  const version = (await edited("mine")).state().base?.version ?? null;
  for (const [file, conflict] of [
    ["one", false],
    ["theirs", true],
  ] as const) {
    const note = createNote(file);
    // The base text is unknown after a restore, so the draft counts as unsaved. "v one" matches
    // the first file; the second is "v theirs" with another text, hence the conflict.
    note.run.restore({ text: "mine", version });
    await settle();
    expect(note.state()).toMatchObject({ mode: "edit", draft: "mine", conflict });
  }
});

it("lets a file be tried again that could not be edited", async () => {
  const note = createNote("one\r\ntwo\n");
  note.run.setMode("edit");
  await settle();
  expect(note.state()).toMatchObject({ mode: "preview", unavailable: "unsupported_line_endings" });
  // A change resets an unavailable file to the initial state, so that the next "edit" reads it
  // again.
  note.write("one");
  note.run.setMode("edit");
  await settle();
  expect(note.state()).toMatchObject({ mode: "edit", draft: "one" });
});
