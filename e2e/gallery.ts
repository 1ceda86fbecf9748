import { join } from "node:path";
import { type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { build, type Rolldown } from "vite";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { APP_PAGE_CSP } from "../src/main/window/app-scheme";

const root = join(import.meta.dirname, "..");
const entry = "ui/gallery/gallery.html";
const address = "https://gallery.mivo";

export interface GalleryState {
  readonly theme?: "dark" | "light" | "system";
  readonly locale?: string;
  readonly readOnly?: boolean;
}

/** Where a page from `startGallery` finds the gallery in the wanted state. */
export function galleryAddress({
  theme = "dark",
  locale = "en",
  readOnly = false,
}: GalleryState = {}): string {
  return `${address}/${entry}?${new URLSearchParams({ theme, locale, ...(readOnly && { readOnly: "" }) })}`;
}

export interface RunningGallery {
  /** An empty page that can go to the gallery, which is then under the application's own policy. */
  newPage(options?: BrowserContextOptions): Promise<Page>;
  close(): Promise<void>;
}

/** Builds the gallery of the user interface's pieces and starts a browser for it. */
export async function startGallery({ headless = true } = {}): Promise<RunningGallery> {
  const [files, browser] = await Promise.all([
    buildGallery(),
    chromium.launch({ executablePath: findChromium(process.env), headless }),
  ]);
  return {
    async newPage(options) {
      const context = await browser.newContext(options);
      await context.route(`${address}/**`, (route) => {
        const path = new URL(route.request().url()).pathname.slice(1);
        const body = files.get(path);
        if (body === undefined) return route.fulfill({ status: 404 });
        const headers = { "content-security-policy": APP_PAGE_CSP };
        return route.fulfill({ body: Buffer.from(body), contentType: contentType(path), headers });
      });
      return context.newPage();
    },
    close: () => browser.close(),
  };
}

async function buildGallery(): Promise<ReadonlyMap<string, string | Uint8Array>> {
  const result = (await build({
    configFile: join(root, "vite.config.ts"),
    logLevel: "warn",
    build: { write: false, minify: false, rolldownOptions: { input: join(root, "src/web", entry) } },
  })) as Rolldown.RolldownOutput;
  return new Map(
    result.output.map((file) => [file.fileName, file.type === "chunk" ? file.code : file.source]),
  );
}

const TYPES: Readonly<Record<string, string>> = {
  html: "text/html",
  js: "text/javascript",
  css: "text/css",
  svg: "image/svg+xml",
};
const contentType = (path: string) =>
  TYPES[path.slice(path.lastIndexOf(".") + 1)] ?? "application/octet-stream";
