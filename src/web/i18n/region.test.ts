/*
 * Covers how a region setting becomes a format locale, how the offered regions are grouped and
 * labelled, and how a choice is saved and followed. Small in-memory records stand in for the
 * stored setting: one lets another writer in between a read and a write, the other holds its
 * answers back so that they can arrive out of order. Saving and following both end in regionStore,
 * which the tests share and from which getFormatLocale reads.
 */
import type { DeviceRegion } from "@mivo/shared/records/device-region";
import { installHandledReporter } from "@mivo/shared/report/handled";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { beforeEach, describe, expect, it, vi } from "vitest";
import "./testing";
import { followRegionSetting, type RegionRecords, saveRegion } from "../stores/region-record";
import { getFormatLocale, regionLocale, regionStore } from "./region";
import { regionLabel, regionOptions } from "./region-options";

const report = vi.fn();
beforeEach(() => {
  report.mockClear();
  installHandledReporter(report);
});

// "no tag" has to fail the schema, since Intl.Locale would throw a RangeError for it.
it.each([
  [{ region: "system", system_locale: "nb-NO" }, "nb-NO"],
  [{ region: "pt-BR", system_locale: "nb-NO" }, "pt-BR"],
  [{ region: "tlh", system_locale: "nb-NO" }, "en-GB"],
  [{ region: "no tag", system_locale: "nb-NO" }, "en-GB"],
  [null, "en-GB"],
])("the setting %j formats as %s", (setting, locale) => {
  expect(regionLocale(setting)).toBe(locale);
});

describe("region options", () => {
  const options = regionOptions("en");
  const optionOf = (tag: string, among = options) => among.find((option) => option.tags.includes(tag));

  it("makes one option of tags that format alike, and saves the plainest that names a region", () => {
    // "nb" fills up to Norway, so both tags get one label, and as they format alike they share an
    // option. "nb" names no region and scores 0; "nb-NO" scores 2 and is saved.
    expect(optionOf("nb")).toEqual({
      value: "nb-NO",
      label: "Norway (Norwegian Bokmål)",
      tags: ["nb", "nb-NO"],
    });
    // The current tag scores 3, so a saved "nb" stays the value.
    expect(optionOf("nb", regionOptions("en", "nb"))?.value).toBe("nb");
    expect(regionLabel("nb-NO", "nb")).toBe("Norge (norsk bokmål)");
  });

  it("tells tags of one country and language that format differently apart", () => {
    // The label names country and language but no script, so both tags would read "Serbia
    // (Serbian)". Their format fingerprints differ, and the tag is added to tell them apart.
    const [cyrillic, latin] = [optionOf("sr-Cyrl-RS"), optionOf("sr-Latn-RS")];
    expect(cyrillic?.label).toBe("Serbia (Serbian) · sr-Cyrl-RS");
    expect(latin).toMatchObject({ label: "Serbia (Serbian) · sr-Latn-RS", suffix: "· sr-Latn-RS" });
    expect(regionLabel("en", "sr-Latn-RS")).toBe(latin?.label);
    expect(new Set(options.map((option) => option.label)).size).toBe(options.length);
  });

  it("keeps a saved region in the list that is none of the offered ones", () => {
    const [first, ...others] = regionOptions("en", "en-NP");
    // The saved tag is missing from the group of its label, so it is put ahead of the list as its
    // own option.
    expect(first).toEqual({ value: "en-NP", label: "Nepal (English)", tags: ["en-NP"] });
    expect(others).toEqual(options);
    // Its label is that of an offered one, which then says which it is.
    const withVariant = regionOptions("en", "nb-NO-u-nu-arab");
    // The label ignores the "-u-nu-arab" extension, so two options would read the same. The saved
    // one keeps the plain label, and the offered one gets the suffix although it is the sole
    // variant.
    expect(withVariant[0]?.label).toBe("Norway (Norwegian Bokmål)");
    expect(optionOf("nb-NO", withVariant)?.label).toBe("Norway (Norwegian Bokmål) · nb-NO");
  });
});

/** One stored setting that other writers may change between a read and a write. */
function storedSetting(initial: DeviceRegion | null, otherWrites: readonly DeviceRegion[] = []) {
  // Version 0 means that there is no record yet; a write raises the version by one.
  let [value, version] = [initial, initial ? 1 : 0];
  const waiting = [...otherWrites];
  const refusal = (code: RuntimeErrorData["code"]) =>
    ({ ok: false, error: { code, message: code } }) as const;
  const records: RegionRecords = {
    get: async () => ({ ok: true, data: { value, version } }),
    put: async (_collection, _id, next, { if_version }) => {
      // A waiting write lands just before the version check, so the caller's version is out of
      // date and it gets a conflict.
      const other = waiting.shift();
      if (other) [value, version] = [other, version + 1];
      if (if_version !== version) return refusal("record_version_conflict");
      [value, version] = [next, version + 1];
      return { ok: true, data: { version } };
    },
  };
  return { records, refusal, current: () => value };
}

const inNorway: DeviceRegion = { region: "system", system_locale: "nb-NO" };

describe("saving the region", () => {
  it("keeps what another writer changed meanwhile, and formats by the new region at once", async () => {
    const moved: DeviceRegion = { region: "en-US", system_locale: "pt-BR" };
    const { records, current } = storedSetting(inNorway, [moved]);
    // The first put carries version 1, but the other write has made it 2. The retry has to start
    // from the record as it is now, or "nb-NO" would overwrite the new "pt-BR".
    expect(await saveRegion("system", records)).toBe(true);
    expect(current()).toEqual({ region: "system", system_locale: "pt-BR" });
    expect(getFormatLocale()).toBe("pt-BR");
  });

  it("gives up after five conflicts, or with what is no sound setting", async () => {
    const { records } = storedSetting(inNorway, Array(5).fill(inNorway));
    // Five waiting writes spoil five tries. A sixth would have succeeded, so false shows that it
    // had stopped by then; the next call finds no writes waiting.
    expect(await saveRegion("en-GB", records)).toBe(false);
    expect(report).not.toHaveBeenCalled();
    expect(await saveRegion("en-GB", records)).toBe(true);

    expect(await saveRegion("en-GB", storedSetting(null).records)).toBe(false);
    expect(report).toHaveBeenCalledExactlyOnceWith(expect.anything(), { site: "settings.region.save" });
    expect(await saveRegion("en-GB", null)).toBe(false);
  });
});

it("follows the stored region and drops reads that a newer one overtook", async () => {
  const answers: ((setting: DeviceRegion) => void)[] = [];
  const records = {
    ...storedSetting(null).records,
    get: () =>
      new Promise((answer) => {
        // Answers are kept by the order of the reads, so a test can settle them in another order.
        answers.push((value) => answer({ ok: true, data: { value, version: 1 } }));
      }),
  } as RegionRecords;
  let notify: Parameters<Parameters<typeof followRegionSetting>[1]>[0] = () => {};
  const stopListening = vi.fn();
  const stop = followRegionSetting(records, (listener) => {
    notify = listener;
    return stopListening;
  });
  const answer = async (read: number, region: string) => {
    answers[read]?.({ region, system_locale: "en-GB" });
    // The answer passes through promise callbacks, which run before this timer does.
    await new Promise((resolve) => setTimeout(resolve));
    return regionStore.getSnapshot().region;
  };

  notify({ table: "settings", id: "device-region" });
  notify({ table: "settings", id: "local" });
  // One read comes from the start and one from "device-region"; the change of "local" asks for
  // none.
  expect(answers).toHaveLength(2);
  expect(await answer(1, "nb-NO")).toBe("nb-NO");
  // Read 0 began before read 1, so its late answer must not replace the newer one.
  expect(await answer(0, "en-US")).toBe("nb-NO");
  notify(null);
  expect(await answer(2, "pt-BR")).toBe("pt-BR");
  notify(null);
  stop();
  // Read 3 was under way when following stopped, so its answer is dropped.
  expect(await answer(3, "en-US")).toBe("pt-BR");
  expect(stopListening).toHaveBeenCalledOnce();
});
