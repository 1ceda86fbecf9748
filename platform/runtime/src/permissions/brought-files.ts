import { closeSync, constants, fstatSync, openSync, readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { readTarHeader, TAR_BLOCK, tarRoom } from "@mivo/shared/values/tar";
import { readArguments, rolesOf } from "./options";
import { pathFrom } from "./real-path";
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
    --recount --ignore-whitespace --ignore-space-change --allow-empty --inaccurate-eof`,
  texts: "-pC --whitespace",
  into: "--directory",
});

const NAMED = /^(?:[+]{3}|-{3}|\*{3}|(?:rename|copy) to|Index:) "?([^\t\n"]+)/gm;

/** The files that a patch is about, without the first folders of their paths. */
function patched(text: string | null, strip: number): readonly string[] | null {
  const names = [...(text ?? "").matchAll(NAMED)]
    .map(([, name = ""]) => name.trim())
    .filter((name) => name !== "/dev/null");
  return names.length > 0 ? [...new Set(names.map((name) => name.split("/").slice(strip).join("/")))] : null;
}

const stripped = (
  given: readonly { readonly name: string; readonly value: string | null }[],
  usual: number,
) => {
  const option = given.findLast(({ name }) => name === "p" || name === "strip");
  return option ? Number(option.value ?? Number.NaN) : usual;
};

export function runPatch(args: Arguments, place: Place): void {
  const { given, operands, isClear, isOpen } = readArguments(args, PATCH);
  if (!isClear || isOpen) spoil(place);
  const from = given.findLast(({ role }) => role === "reads")?.value ?? operands[1];
  const text = from === undefined ? inputOf(place) : from && readText(from, place);
  const into = given.findLast(({ role }) => role === "into")?.value;
  const strip = stripped(given, 0);
  // By itself it looks for the file's name alone.
  const names = Number.isInteger(strip) ? patched(text, strip) : null;
  const bare = names?.map((name) => name.replace(/^.*\//, "")) ?? [];
  if (operands[0] !== undefined) touch(place, "edit", operands[0]);
  else bring(names && [...names, ...(strip === 0 ? bare : [])], into === undefined ? "." : into, place);
}

export function runGitApply(args: Arguments, place: Place): void {
  const { given, operands, isClear, isOpen } = readArguments(args, GIT_APPLY);
  if (!isClear || isOpen) spoil(place);
  if (given.some(({ name }) => /^(?:check|stat|numstat|summary)$/.test(name))) return;
  const texts =
    operands.length === 0 ? [inputOf(place)] : operands.map((path) => path && readText(path, place));
  const into = given.findLast(({ role }) => role === "into")?.value;
  const strip = stripped(given, 1);
  for (const text of texts)
    bring(Number.isInteger(strip) ? patched(text, strip) : null, into === undefined ? "." : into, place);
}

const TAR = rolesOf({
  flags: `-xctvzkmpOaw --extract --get --create --list --verbose --gzip --gunzip --auto-compress --keep-old-files --overwrite
    --preserve-permissions --no-same-owner --no-same-permissions --to-stdout --wildcards --totals -jJ --bzip2 --xz --zstd`,
  texts: "--strip-components --exclude --owner --group --mtime --sort --format",
  writes: "-f --file",
  into: "-C --directory",
});

export function runTar([first = "", ...rest]: Arguments, place: Place): void {
  // "tar xzf notes.tgz" is how it began.
  const args =
    first === null || first.startsWith("-") || first === "" ? [first, ...rest] : [`-${first}`, ...rest];
  const { given, operands, isClear, isOpen } = readArguments(args, TAR);
  const has = (names: RegExp) => given.some(({ name }) => names.test(name));
  const [archive, ...archives] = given.filter(({ role }) => role === "writes").map(({ value }) => value);
  const [into = ".", ...others] = given.filter(({ role }) => role === "into").map(({ value }) => value);
  if (!isClear || isOpen || archives.length > 0 || others.length > 0) spoil(place);
  const isFile = archive !== undefined && archive !== "-";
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
