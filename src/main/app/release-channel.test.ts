import { expect, it } from "vitest";
import { channelForVersion } from "./release-channel";

it.each([
  ["1.2.3", "stable"],
  ["1.2.3+build.7", "stable"],
  ["1.2.3-alpha.4", "alpha"],
  ["1.2.3-beta.1", "beta"],
])("puts version %s on the %s channel", (version, channel) => {
  expect(channelForVersion(version).channel).toBe(channel);
});

it.each(["1.2.3-rc.1", "1.2", "1.2.3-beta", "v1.2.3", "1.2.3 "])("knows no channel for %j", (version) => {
  expect(() => channelForVersion(version)).toThrow(
    `The version ${JSON.stringify(version)} has no channel; use x.y.z, x.y.z-alpha.<id> or x.y.z-beta.<id>.`,
  );
});
