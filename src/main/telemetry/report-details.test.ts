/*
 * Checks that a report detail passes only with its own site, the expected failure kind where one
 * is needed, and the exact shape.
 */
import { expect, it } from "vitest";
import { proxyPublishTimeoutDetail, startTimeTimeoutDetail, startupExitCodesDetail } from "./report-details";

const SITE = "main.proxy.publish";
const detail = { refresh_trigger: "poll", power_epoch: 3 };

// One foreign key such as `address` voids the whole detail, and 2 ** 31 is one above the highest
// count, 0x7fffffff.
it.each([
  [SITE, "timeout", detail, detail],
  [SITE, "transport", detail, undefined],
  ["main.proxy.resolve", "timeout", detail, undefined],
  [SITE, "timeout", { ...detail, address: "proxy.example" }, undefined],
  [SITE, "timeout", { ...detail, power_epoch: 2 ** 31 }, undefined],
])(
  "lets a detail out only from its site, for its failure, in its shape (%#)",
  (site, kind, given, allowed) => {
    expect(proxyPublishTimeoutDetail(site, kind, given)).toEqual(allowed);
  },
);

it("reads the other details of single sites", () => {
  const role = { pid_role: "desktop" };
  expect(startTimeTimeoutDetail("main.process.start-time", "timeout", role)).toEqual(role);
  // Both numbers are the outermost that an exit code may have.
  const codes = [null, -(2 ** 31), 2 ** 32 - 1];
  expect(startupExitCodesDetail("main.runtime.open", codes)).toEqual(codes);
  // Two codes fail because the tuple needs exactly three.
  expect(startupExitCodesDetail("main.runtime.open", codes.slice(1))).toBeUndefined();
});
