import { closeSync, constants, fstatSync, openSync, readFileSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import { gunzipSync } from "node:zlib";
import { readTarHeader, TAR_BLOCK, tarRoom } from "@mivo/shared/values/tar";
import { repositoryTop } from "../folders/repository";
import { type GivenOption, readArguments, rolesOf } from "./options";
import { readPatch } from "./patches";
import { pathFrom, realPath } from "./real-path";
import { whatRunsLater } from "./runs-later";
import { type Arguments, hasChanged, type Place, spoil, touch } from "./shell-place";

// Patches and archives put files where they say themselves, so what they say is looked up.

const MAX_BYTES = 4_000_000;
const MAX_UNPACKED = 40_000_000;
const MAX_NAMES = 1000;
const runsLater = whatRunsLater({});

/** A file as it is before the line runs; null where it may be another one by then. */
function readBytes(path: string | null, place: Place): Buffer | null {
  const [folder, ...others] = place.folders;
  if (path === null || folder === undefined || others.length > 0 || hasChanged(place)) return null;
  place.step(1000);
  let file: number | undefined;
  try {
    // It may be a pipe that nobody writes to.
    file = openSync(pathFrom(folder, path), constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    const found = fstatSync(file);
    return found.isFile() && found.size > 0 && found.size <= MAX_BYTES ? readFileSync(file) : null;
  } catch {
    return null;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

const readText = (path: string, place: Place): string | null =>
  readBytes(path, place)?.toString("utf8") ?? null;

const inputOf = (place: Place): string | null =>
  place.input.file === null ? place.input.text : readText(place.input.file, place);

/** Files appear in a folder; null where their names are not known. */
function bring(names: readonly string[] | null, into: string | null, place: Place): void {
  if (into === null) touch(place, "edit", null);
  const isLong = names && names.length > MAX_NAMES;
  if (into !== null && (!names || isLong))
    touch(place, "edit", into, { isDeep: true, isPartly: true, isStrange: !names });
  for (const name of names ?? []) if (!isLong || runsLater(name)) touch(place, "edit", `${into}/${name}`);
}

const PATCH = rolesOf({
  flags: "-RNsfutEbZ --reverse --forward --silent --force --dry-run --unified --batch --posix --backup",
  texts: "-pF --strip --fuzz",
  reads: "-i --input",
  into: "-d --directory",
});
const GIT_APPLY = rolesOf({
  flags: `-Rv3 --check --stat --numstat --summary --reverse --reject --verbose --quiet --3way --index --cached --unidiff-zero
    --ignore-whitespace --ignore-space-change --allow-empty`,
  texts: "-pC --whitespace",
  into: "--directory",
});

/** A patch may also delete files, and give them other names. */
function applyPatch(
  text: string | null,
  strip: number,
  isReversed: boolean,
  into: string | null,
  place: Place,
): void {
  const files = text === null || !Number.isInteger(strip) ? null : readPatch(text, strip, isReversed);
  if (!files || files.length > MAX_NAMES) touch(place, "delete", into, { isDeep: true, isPartly: true });
  bring(files?.filter(({ act }) => act === "edit").map(({ name }) => name) ?? null, into, place);
  for (const { act, name } of files?.slice(0, MAX_NAMES) ?? [])
    if (act !== "edit" || isAbsolute(name)) touch(place, act, into && pathFrom(into, name));
}

/** How many folders of their paths do not count; with -1 only the file's name does. */
const stripped = (given: readonly GivenOption[], usual: readonly number[]): readonly number[] => {
  const option = given.findLast(({ name }) => name === "p" || name === "strip");
  return option ? [Number(option.value ?? Number.NaN)] : usual;
};

export function runPatch(args: Arguments, place: Place): void {
  const { given, operands, isClear, isOpen } = readArguments(args, PATCH);
  if (!isClear || isOpen) spoil(place);
  const from = given.findLast(({ role }) => role === "reads")?.value ?? operands[1];
  const { folders } = place;
  const into = given.findLast(({ role }) => role === "into")?.value;
  const input = from === undefined ? inputOf(place) : null;
  // It goes there before it looks for anything.
  if (into === null) spoil(place);
  else if (into !== undefined) place.folders = folders.map((folder) => pathFrom(folder, into));
  const text = from === undefined ? input : from && readText(from, place);
  const isReversed = given.some(({ name }) => /^(?:[Rt]|reverse|batch)$/.test(name));
  const [file] = operands;
  if (file !== undefined) {
    touch(place, "edit", file);
    const files = text === null ? null : readPatch(text, 0, isReversed);
    if (!files || files.some(({ act }) => act !== "edit")) touch(place, "delete", file, { isPartly: true });
  } else for (const strip of stripped(given, [0, -1])) applyPatch(text, strip, isReversed, ".", place);
  place.folders = folders;
}

export function runGitApply(args: Arguments, place: Place): void {
  const { given, operands, isClear, isOpen } = readArguments(args, GIT_APPLY);
  if (!isClear || isOpen) spoil(place);
  for (const path of operands) touch(place, "read", path);
  if (given.some(({ name }) => /^(?:check|stat|numstat|summary)$/.test(name))) return;
  const texts =
    operands.length === 0 ? [inputOf(place)] : operands.map((path) => path && readText(path, place));
  const option = given.findLast(({ role }) => role === "into");
  const into = option ? option.value : ".";
  const isReversed = given.some(({ name }) => /^(?:R|reverse)$/.test(name));
  // Paths begin here, or in the uppermost folder.
  const tops = place.folders.flatMap((folder) => repositoryTop(realPath(folder)) ?? []);
  for (const text of texts)
    for (const strip of stripped(given, [1]))
      for (const folder of new Set([into, ...tops.map((top) => into && join(top, into))]))
        applyPatch(text, strip, isReversed, folder, place);
}

const TAR = rolesOf({
  flags: `-xctvzkmpOaw --extract --get --create --list --verbose --gzip --gunzip --auto-compress --keep-old-files --overwrite
    --preserve-permissions --no-same-owner --no-same-permissions --to-stdout --wildcards --totals -jJ --bzip2 --xz --zstd`,
  texts: "--strip-components --exclude --owner --group --mtime --sort --format",
  writes: "-f --file",
  into: "-C --directory",
});

/** "tar xzf notes.tgz" is how it began: without a dash, and what its letters need comes behind them all in turn. */
function withDashes([first = "", ...rest]: Arguments): Arguments {
  if (first === null || first === "" || first.startsWith("-")) return [first, ...rest];
  let taken = 0;
  const options = [...first].flatMap((letter) =>
    TAR.get(letter) === "flags" ? [`-${letter}`] : [`-${letter}`, rest[taken++] ?? null],
  );
  return [...options, ...rest.slice(taken)];
}

export function runTar(words: Arguments, place: Place): void {
  const args = withDashes(words);
  const { given, operands, isClear, isOpen } = readArguments(args, TAR);
  const has = (names: RegExp) => given.some(({ name }) => names.test(name));
  const [archive, ...archives] = given.filter(({ role }) => role === "writes").map(({ value }) => value);
  const [into = ".", ...others] = given.filter(({ role }) => role === "into").map(({ value }) => value);
  if (!isClear || isOpen || archives.length > 0 || others.length > 0) spoil(place);
  const isFile = archive !== undefined && archive !== "-";
  // One with a colon lies on another computer.
  if (archive?.includes(":")) spoil(place);
  if (has(/^(?:c|create)$/)) {
    if (isFile) touch(place, "edit", archive);
    for (const path of operands)
      touch(place, "read", path === null || into === null ? null : pathFrom(into, path), { isDeep: true });
    return;
  }
  if (isFile) touch(place, "read", archive);
  if (!has(/^(?:x|extract|get)$/) || has(/^(?:O|to-stdout)$/)) return;
  const names = isFile && !has(/^strip-components$/) ? namesInTar(readBytes(archive, place)) : null;
  bring(names, into, place);
}

/** Null where it cannot be read, or holds links: they lead elsewhere from the next command on. */
function namesInTar(bytes: Buffer | null): readonly string[] | null {
  if (!bytes) return null;
  const names: string[] = [];
  try {
    const isPacked = bytes[0] === 0x1f && bytes[1] === 0x8b;
    const archive = isPacked ? gunzipSync(bytes, { maxOutputLength: MAX_UNPACKED }) : bytes;
    for (let at = 0; at + TAR_BLOCK <= archive.length && archive[at] !== 0; ) {
      const { prefix, name, size, kind, isUstar } = readTarHeader(archive.subarray(at, at + TAR_BLOCK));
      if (!isUstar || kind === "other" || !(size >= 0)) return null;
      names.push(prefix === "" ? name : `${prefix}/${name}`);
      at += TAR_BLOCK + tarRoom(size);
    }
  } catch {
    return null;
  }
  return names;
}

const UNZIP = rolesOf({ flags: "-lqnovjtZ1", into: "-d" });

export function runUnzip(args: Arguments, place: Place): void {
  const { given, operands, isClear, isOpen } = readArguments(args, UNZIP);
  if (!isClear || isOpen) spoil(place);
  touch(place, "read", operands[0] ?? null);
  if (given.some(({ name }) => /^[lvtZ1]$/.test(name))) return;
  const into = given.findLast(({ role }) => role === "into")?.value;
  bring(namesInZip(readBytes(operands[0] ?? null, place)), into === undefined ? "." : into, place);
}

/** The list at the archive's end has them all. */
function namesInZip(bytes: Buffer | null): readonly string[] | null {
  const end = bytes?.lastIndexOf("PK\x05\x06") ?? -1;
  if (!bytes || end < 0 || end + 22 > bytes.length) return null;
  const names: string[] = [];
  let at = bytes.readUInt32LE(end + 16);
  for (let left = bytes.readUInt16LE(end + 10); left > 0; left -= 1) {
    if (at + 46 > end || bytes.readUInt32LE(at) !== 0x02014b50) return null;
    const isLink = (bytes.readUInt16LE(at + 40) & 0xf000) === 0xa000;
    if (isLink) return null;
    const length = bytes.readUInt16LE(at + 28);
    names.push(bytes.toString("utf8", at + 46, at + 46 + length));
    at += 46 + length + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32);
  }
  return names;
}
