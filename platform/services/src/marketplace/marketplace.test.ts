/*
 * Tests the marketplace and the connector directory through the application's own client, so that
 * both ends of the contract are tried together. Each action goes from ask into that client, whose
 * fetch is answered by the routes in this process. The folder, the user, the marketplace and the
 * collected reports are shared variables that are set anew before each test. A test changes who is
 * signed in by assigning user, and calls open again to load the marketplace from the same folder.
 */
import { createHash } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gunzipSync, gzipSync } from "node:zlib";
import type { Detail, Download, List, MarketplaceAction } from "@mivo/shared/marketplace/contract";
import type { Metadata } from "@mivo/shared/marketplace/items";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { unpackTar } from "@mivo/shared/values/tar";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createMarketplaceClient } from "../../../../src/main/marketplace/client";
import type { Authorize } from "../authorize";
import { Refusal } from "../http";
import { answerLocally } from "../testing";
import { connectorRoutes } from "./connectors";
import { createMarketplace } from "./marketplace";
import { packItem } from "./package";

let folder: string;
let user: string | null;
let market: ReturnType<typeof createMarketplace>;
let reports: unknown[];

/**
 * Reads user on each call, so a test can switch person or sign out halfway. Only the id is filled
 * in, hence the cast.
 */
const authorize: Authorize = async () => {
  if (user === null) throw new Refusal(401, "unauthorized");
  return { id: user } as Awaited<ReturnType<Authorize>>;
};
const open = () => {
  market = createMarketplace({ folder, authorize });
};
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "marketplace-"));
  user = "ada";
  reports = [];
  open();
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const answer = (url: URL, init: RequestInit) =>
  answerLocally([...market.routes, ...connectorRoutes(authorize)], url, init);

async function ask<Value = unknown>(request: MarketplaceAction) {
  const client = createMarketplaceClient({
    base: "http://127.0.0.1",
    fetch: answer,
    token: async () => "token",
    submission: true,
    report: (error) => reports.push(error),
  });
  const reply = await client.request({ request_id: crypto.randomUUID(), request });
  // Holds for refusals too: they have to come back as a reply and not end up as a reported error.
  expect(reports).toEqual([]);
  return reply as { readonly ok: boolean; readonly value: Value };
}
const list = async (query: Extract<MarketplaceAction, { action: "list" }>["query"] = {}) =>
  (await ask<List>({ action: "list", query })).value;

it("has something to find, read and download from the first day on", async () => {
  const { items } = await list();
  expect(items.map(({ listing }) => listing.kind).sort()).toEqual(["coworker", "skill", "skill"]);
  expect((await list({ q: "TRAVEL juni" })).items).toHaveLength(1);
  expect((await list({ q: "juni", kind: "skill" })).items).toEqual([]);
  // Three items at two to a page make pages of two and one, so the second page is the last and has
  // no cursor.
  const first = await list({ limit: 2 });
  const second = await list({ limit: 2, cursor: first.next_cursor ?? "" });
  expect([...first.items, ...second.items]).toEqual(items);
  expect(second.next_cursor).toBeNull();

  for (const { listing, version } of items) {
    const { listing_id } = listing;
    const { version_id, manifest, sha256, metadata } = version;
    expect((await ask<Detail>({ action: "detail", listing_id })).value.versions).toEqual([version]);
    const { value } = await ask<Download>({ action: "download", listing_id, version_id });
    expect(createHash("sha256").update(value.bytes).digest("hex")).toBe(sha256);
    const files = unpackTar(gunzipSync(value.bytes));
    expect(files.map(({ path }) => path)).toEqual([
      "manifest.json",
      ...manifest.files.map(({ path }) => path),
    ]);
    // Takes the folder's name from each skill file, "skills/water/SKILL.md" giving "water"; other
    // paths add nothing.
    const skills = manifest.files.flatMap(({ path }) => /^skills\/(.+)\/SKILL\.md$/.exec(path)?.[1] ?? []);
    expect(skills.sort()).toEqual(metadata.skills);
  }
});

const metadata: Metadata = {
  kind: "skill",
  title: "Water the garden",
  description: "",
  inputs: "",
  outputs: "",
  requirements: "",
  author: "Ada",
  licence: "MIT",
  version_label: "1",
  skill: "water",
  skills: [],
  notices: [],
};
/**
 * Each call gets a new submission_id and the hash of the archive it sends, unless more, which is
 * spread last, replaces them.
 */
const submit = (archive: Buffer, more: object = {}) =>
  ask<{ listing_id: string; version_id: string; submission_id: string }>({
    action: "submit",
    submission: {
      contract_version: 1,
      submission_id: newUuidV7(),
      listing_id: null,
      metadata,
      consent: true,
      sha256: createHash("sha256").update(archive).digest("hex"),
      archive_base64: archive.toString("base64"),
      ...more,
    },
  });
const garden = packItem({ LICENSE: "MIT", "SKILL.md": "# Water the garden" });

it("publishes what people send, and its next versions, for good", async () => {
  const { value } = await submit(garden);
  const { listing_id, submission_id } = value;
  expect(value).toMatchObject({ state: "published", failure: null });
  // The same submission sent again under its id gets the first answer back, while the same id with
  // another title is a conflict.
  expect(await submit(garden, { submission_id })).toEqual({ ok: true, value });
  expect(await submit(garden, { submission_id, metadata: { ...metadata, title: "Other" } })).toEqual({
    ok: false,
    error: "conflict",
  });
  const next = await submit(garden, { listing_id });
  // Opening the same folder again shows that published items and submissions outlive the
  // marketplace object that took them in.
  open();
  expect(await ask({ action: "status", submission_id })).toEqual({ ok: true, value });
  // Ordinal 2 also shows that neither the repeat nor the conflict has added a version.
  expect((await list({ q: "garden" })).items).toMatchObject([
    { listing: { listing_id }, version: { version_id: next.value.version_id, ordinal: 2 } },
  ]);
  // The listing is public, so another person who adds to it is told forbidden; the submission
  // belongs to its sender, and anybody else gets not_found.
  user = "bo";
  expect(await submit(garden, { listing_id })).toEqual({ ok: false, error: "forbidden" });
  expect(await ask({ action: "status", submission_id })).toEqual({ ok: false, error: "not_found" });
});

// The last two fail at different steps with the same reason: one is not gzip at all, the other
// unpacks but holds no tar archive.
it.each([
  ["no licence", packItem({ "SKILL.md": "# Water" }), "LICENSE is missing"],
  [
    "a way out",
    packItem({ LICENSE: "MIT", "SKILL.md": "", "a/../../b": "" }),
    "A file lies outside the package",
  ],
  ["no archive", Buffer.from("no archive"), "The archive cannot be read"],
  ["an archive of something else", gzipSync("x".repeat(2000)), "The archive cannot be read"],
])("does not publish a package with %s", async (_, archive, reason) => {
  // The request itself succeeds; the failure is the state of the submission.
  expect(await submit(archive)).toMatchObject({
    ok: true,
    value: { state: "failed", failure: { code: "package_content", reason } },
  });
  expect((await list({ q: "garden" })).items).toEqual([]);
});

it("refuses in the words that the application knows", async () => {
  const [item] = (await list()).items;
  const { listing_id } = item?.listing ?? { listing_id: "" };
  // Makes a new report_key each time, so these count as separate reports and not as one that is
  // repeated.
  const report = () =>
    ask({
      action: "report",
      report: {
        contract_version: 1,
        report_key: newUuidV7(),
        version_id: null,
        listing_id,
        reason: "It is rude",
      },
    });
  for (let count = 0; count < 10; count++) expect(await report()).toMatchObject({ value: { state: "open" } });
  expect(await report()).toEqual({ ok: false, error: "rate_limited" });
  // Done on the marketplace itself, not through the client. From then on the listing answers
  // withdrawn and drops out of the list, which leaves two of the three items.
  market.withdraw(listing_id);
  expect(await ask({ action: "detail", listing_id })).toEqual({ ok: false, error: "withdrawn", listing_id });
  expect((await list()).items).toHaveLength(2);
  // Has the form of a real id but was never listed, which the client has to be able to tell from a
  // withdrawn one.
  const nothing = `listing_${newUuidV7()}`;
  expect(await ask({ action: "detail", listing_id: nothing })).toEqual({ ok: false, error: "not_found" });
  user = null;
  expect(await ask({ action: "list", query: {} })).toEqual({ ok: false, error: "unauthorized" });
});

it("has a directory of connectors, with those for this computer on request", async () => {
  type Page = { readonly entries: readonly { readonly id: string }[] };
  const find = async (more: object) =>
    (await ask<Page>({ action: "connectors", ...more })).value.entries.map(({ id }) => id);
  // The entry runs over stdio, so it is listed only when local is asked for, yet its picture is
  // answered either way.
  expect(await find({})).not.toContain("memory");
  expect(await find({ local: true, query: "memory" })).toEqual(["memory"]);
  expect(await ask({ action: "connector_avatar", registry_id: "memory" })).toEqual({
    ok: true,
    value: { avatar: expect.stringMatching(/^data:image\/svg/) },
  });
});
