import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { digestOf } from "@mivo/node/digest";
import { replaceFile } from "@mivo/node/replace-file";
import { extractZipEntry } from "@mivo/node/zip";
import { z } from "zod";
import type { Environment } from "../harness/environment";

// uv installs connectors that are written in Python, and brings Python along. Where the person has none, it comes from
// where these connectors come from, and is used only with the digest that stands there.

const VERSION = "0.9.0";
const INDEX = "https://pypi.org/simple";
const MAX_PROGRAM_BYTES = 256 * 1024 * 1024;
const PROGRAM = process.platform === "win32" ? "uv.exe" : "uv";

/** By platform and processor, how the file for it is called. */
const BUILDS: Readonly<Record<string, RegExp>> = {
  "linux-x64": /manylinux.*x86_64/,
  "linux-arm64": /manylinux.*aarch64/,
  "darwin-x64": /macosx.*x86_64/,
  "darwin-arm64": /macosx.*arm64/,
  "win32-x64": /win_amd64/,
  "win32-arm64": /win_arm64/,
};

const IndexSchema = z.object({
  files: z.array(
    z.object({ filename: z.string(), url: z.string(), hashes: z.object({ sha256: z.string().optional() }) }),
  ),
});

interface Download {
  readonly signal: AbortSignal;
  readonly progress: (downloaded: number, total: number | undefined) => void;
}

/** The program's path in that folder, to which it is downloaded if it is not there yet. */
export async function ownUv(
  folder: string,
  { UV_DEFAULT_INDEX = INDEX }: Environment,
  { signal, progress }: Download,
): Promise<string> {
  const file = join(folder, VERSION, PROGRAM);
  if (existsSync(file)) return file;
  const index = new URL(`${UV_DEFAULT_INDEX.replace(/\/$/, "")}/uv/`);
  const { username, password } = index;
  const authorization = `Basic ${btoa(`${decodeURIComponent(username)}:${decodeURIComponent(password)}`)}`;
  index.username = "";
  index.password = "";

  async function get(url: URL, accept: string): Promise<Response> {
    const isIndex = url.origin === index.origin && username !== "";
    const response = await fetch(url, { signal, headers: { accept, ...(isIndex && { authorization }) } });
    if (!response.ok) throw new Error(`${response.status} ${url.origin}${url.pathname}`);
    return response;
  }

  const listed = await get(index, "application/vnd.pypi.simple.v1+json");
  const { files } = IndexSchema.parse(await listed.json());
  const build = BUILDS[`${process.platform}-${process.arch}`];
  const wheel = files.find(({ filename }) => filename.startsWith(`uv-${VERSION}-`) && build?.test(filename));
  if (!wheel) throw new Error(`There is no uv ${VERSION} for this computer`);
  const response = await get(new URL(wheel.url, index), "*/*");
  const total = Number(response.headers.get("content-length")) || undefined;
  const chunks: Uint8Array[] = [];
  let downloaded = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    downloaded += chunk.length;
    progress(downloaded, total);
  }
  const archive = Buffer.concat(chunks);
  if (digestOf(archive) !== wheel.hashes.sha256) throw new Error("uv arrived damaged");
  const path = `uv-${VERSION}.data/scripts/${PROGRAM}`;
  const program = extractZipEntry(archive, path, (size) => size <= MAX_PROGRAM_BYTES);
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await replaceFile(file, program, { mode: 0o700, signal });
  return file;
}
