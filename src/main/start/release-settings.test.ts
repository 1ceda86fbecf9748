import { expect, it } from "vitest";
import { describeRelease } from "./release-settings";

const settingsFile = "../../../resources/settings.mjs";
const { default: settings } = await import(settingsFile);
const COMMIT = "0".repeat(40);

it("packs each channel as an application of its own", () => {
  const names = ["1.0.0", "1.1.0-beta.2", "1.2.0-alpha.1"].map((version) => {
    const { name, productName, scheme } = describeRelease(version, COMMIT, settings);
    return [name, productName, scheme];
  });
  expect(names).toEqual([
    ["mivo", "Mivo", "mivo"],
    ["mivo-beta", "Mivo Beta", "mivo-beta"],
    ["mivo-alpha", "Mivo Alpha", "mivo-alpha"],
  ]);
});

it("names every setting that is wrong, missing or unknown", () => {
  const { apiOrigin: _, ...others } = settings;
  const wrong = { ...others, signInOrigin: "http://example.org", sentryDsn: "none", signinOrigin: "" };
  expect(() => describeRelease("1.0.0", COMMIT, wrong)).toThrow(
    /^signInOrigin: .*\napiOrigin: .*\nsentryDsn: .*\nThe settings: .*signinOrigin/,
  );
  const unsigned = { ...settings, updateOrigin: "https://updates.example.org" };
  expect(() => describeRelease("1.0.0", COMMIT, unsigned)).toThrow(/^updateKey: /);
});
