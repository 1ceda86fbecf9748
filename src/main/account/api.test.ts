import { expect, it } from "vitest";
import { withDesktopVersionHeaders } from "./api";
import { parseRetryAfter } from "./email-code";

it.each([
  ["1.2.3-beta.4", "beta"],
  ["1.2.3+build.5", "stable"],
  ["1.2.3-rc.1", "alpha"],
])("names version %s and its channel to the API alone", async (version, channel) => {
  const fetch = withDesktopVersionHeaders(
    async (_url, init) => new Response(new Headers(init?.headers).get("X-Mivo-Desktop-Channel")),
    "https://api.test",
    { version, channel: "alpha" },
  );
  expect(await (await fetch("https://api.test/me")).text()).toBe(channel);
  expect(await (await fetch("https://elsewhere.test/me")).text()).toBe("");
});

it("reads when to ask again from seconds and from dates", () => {
  expect(parseRetryAfter("30", 1000)).toBe(31_000);
  expect(parseRetryAfter("Thu, 01 Jan 1970 00:01:00 GMT")).toBe(60_000);
  expect([parseRetryAfter("soon"), parseRetryAfter(null)]).toEqual([undefined, undefined]);
});
