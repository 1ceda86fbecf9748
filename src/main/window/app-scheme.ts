import { join, sep } from "node:path";
import { pathToFileURL } from "node:url";
import { filesBelow } from "@mivo/node/files-below";
import { isAppPageUrl } from "../app/page-url";
import type { HostNetwork, PrivilegedScheme } from "../host";
import { isMissingFileError, reportMainError } from "../process/errors";

/** The page lives at mivo://app in every release channel; it is never loaded from a file or a web server. */
export const MIVO_SCHEME: PrivilegedScheme = {
  scheme: "mivo",
  privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, codeCache: true },
};

/** The page loads and reads only its own files, talks only to the Runtime on this computer and frames only its views. */
export const APP_PAGE_CSP = [
  "default-src 'self'",
  "img-src 'self' data:",
  "script-src 'self'",
  "connect-src 'self' http://127.0.0.1:* ws://127.0.0.1:*",
  "frame-src http://127.0.0.1:*/views/",
  "base-uri 'none'",
  "form-action 'none'",
  "object-src 'none'",
  "frame-ancestors 'none'",
].join("; ");

/** Where the page's files come from: the built bundle, or a developer's server. */
export type PageSource =
  { readonly kind: "bundle"; readonly root: string } | { readonly kind: "dev"; readonly url: string };

const DEV_URL = "--dev-url";

export function webSource(argv: readonly string[], appPath: string, packaged: boolean): PageSource {
  const [name, ...value] = (argv[2] ?? "").split("=");
  if (packaged || name !== DEV_URL) return { kind: "bundle", root: join(appPath, "dist/web") };
  const url = value.join("=");
  if (!/^https?:/.test(url) || !URL.canParse(url))
    throw new Error(`${DEV_URL}= needs the http or https address of a development server, not "${url}"`);
  return { kind: "dev", url };
}

/** Answers every request of the app scheme. */
export function createSchemeHandler(
  source: PageSource,
  fetch: HostNetwork["fetch"],
): (request: Request) => Promise<Response> {
  const load = source.kind === "dev" ? devServer(source.url, fetch) : bundle(source.root, fetch);
  return async ({ url }) =>
    withHeader(
      isAppPageUrl(url) ? await load(new URL(url)) : new Response(null, { status: 404 }),
      "Content-Security-Policy",
      APP_PAGE_CSP,
    );
}

type PageLoader = (address: URL) => Promise<Response>;

const devServer =
  (base: string, fetch: HostNetwork["fetch"]): PageLoader =>
  ({ pathname, search }) => {
    const address = new URL(base);
    address.pathname = pathname;
    address.search = search;
    return fetch(address.href);
  };

const PAGE = "index.html";
/** The build names the files in it after their content. */
const ASSETS = "assets";

function bundle(root: string, fetch: HostNetwork["fetch"]): PageLoader {
  let files: ReadonlySet<string> = new Set();
  return async ({ pathname }) => {
    const find = () => resolveAppFile(root, pathname, files);
    // An update may replace the files while Mivo runs: a page that is loaded again finds the new ones.
    if (find() === join(root, PAGE)) files = await listAppFiles(root);
    const file = find();
    const response = await fetch(pathToFileURL(file).href);
    // A page that is loaded again then takes them as they are, with its scripts compiled.
    return file.startsWith(join(root, ASSETS) + sep)
      ? withHeader(response, "Cache-Control", "max-age=31536000, immutable")
      : response;
  };
}

/** Every regular file below the root. A bundle that cannot be listed has none. */
export async function listAppFiles(root: string): Promise<ReadonlySet<string>> {
  try {
    return new Set(await filesBelow(root));
  } catch (error) {
    if (!isMissingFileError(error)) reportMainError(error, { site: "main.scheme.list" });
    return new Set();
  }
}

/** The file of an address: one of the listed files, and for everything else the page itself. */
export function resolveAppFile(root: string, path: string, files: ReadonlySet<string>): string {
  const file = join(root, decodePath(path));
  return file.startsWith(root + sep) && files.has(file) ? file : join(root, PAGE);
}

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return "";
  }
}

function withHeader(response: Response, name: string, value: string): Response {
  const { body, status, statusText } = response;
  const headers = new Headers(response.headers);
  headers.set(name, value);
  return new Response(body, { status, statusText, headers });
}
