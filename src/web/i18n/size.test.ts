/*
 * Checks units and rounding of file and download sizes at their thresholds.
 */
import { expect, it } from "vitest";
import { formatDownloadSize, formatFileSize } from "./size";

const MIB = 1_048_576;

// The unit is chosen before rounding: one byte below 1 MiB stays in KiB, and 9.96 keeps its
// decimal.
it.each([
  [1536, "2 KiB"],
  [MIB - 1, "1,024 KiB"],
  [5 * MIB, "5.0 MiB"],
  [9.96 * MIB, "10.0 MiB"],
  [10.4 * MIB, "10 MiB"],
])("shows a file of %d bytes as %s", (bytes, text) => {
  expect(formatFileSize(bytes, "en")).toBe(text);
});

it.each([
  [250_000_000, "en", "250 MB"],
  [1_530_000_000, "en", "1.5 GB"],
  [1_530_000_000, "de", "1,5\u00a0GB"],
])("shows a download of %d bytes in %s as %s", (bytes, locale, text) => {
  expect(formatDownloadSize(bytes, locale)).toBe(text);
});
