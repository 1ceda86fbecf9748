import type { BrowserContext } from "playwright-core";
import { APP_PAGE_CSP } from "../src/main/window/app-scheme";

const TYPES: Readonly<Record<string, string>> = {
  html: "text/html",
  js: "text/javascript",
  css: "text/css",
  svg: "image/svg+xml",
};

/** Answers an address in a test's browser with built files, under the application's own policy. */
export async function servePage(
  context: BrowserContext,
  address: string,
  files: ReadonlyMap<string, string | Uint8Array>,
): Promise<void> {
  await context.route(`${address}/**`, (route) => {
    const path = new URL(route.request().url()).pathname.slice(1);
    const body = files.get(path);
    if (body === undefined) return route.fulfill({ status: 404 });
    const contentType = TYPES[path.slice(path.lastIndexOf(".") + 1)] ?? "application/octet-stream";
    const headers = { "content-security-policy": APP_PAGE_CSP };
    return route.fulfill({ body: Buffer.from(body), contentType, headers });
  });
}
