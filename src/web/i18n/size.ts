import { formatNumber, keptPer } from "./formats";

// Files are shown in binary units, downloads in decimal ones.

const MIB = 1_048_576;
const GB = 1_000_000_000;

const wholeFormat = keptPer((locale: string) => new Intl.NumberFormat(locale, { maximumFractionDigits: 0 }));
const tenthsFormat = keptPer(
  (locale: string) => new Intl.NumberFormat(locale, { minimumFractionDigits: 1, maximumFractionDigits: 1 }),
);
const unitFormat = keptPer((unit: "megabyte" | "gigabyte") =>
  keptPer(
    (locale: string) => new Intl.NumberFormat(locale, { style: "unit", unit, maximumFractionDigits: 1 }),
  ),
);

export const formatCount = formatNumber;

/** The size of a file, in KiB or MiB. */
export function formatFileSize(bytes: number, locale: string): string {
  if (bytes < MIB) return `${wholeFormat(locale).format(bytes / 1024)} KiB`;
  const format = bytes < 10 * MIB ? tenthsFormat : wholeFormat;
  return `${format(locale).format(bytes / MIB)} MiB`;
}

/** The size of a download, in MB or GB. */
export function formatDownloadSize(bytes: number, locale: string): string {
  return bytes < GB
    ? unitFormat("megabyte")(locale).format(bytes / 1_000_000)
    : unitFormat("gigabyte")(locale).format(bytes / GB);
}
