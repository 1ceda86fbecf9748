import { join } from "node:path";
import { type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { build, type Rolldown } from "vite";
import { findChromium } from "../platform/desktop-host/src/chromium";
import { servePage } from "./served-page";

const root = join(import.meta.dirname, "..");
const entry = "gallery/gallery.html";
const address = "https://gallery.mivo";

export interface GalleryState {
  readonly theme?: "dark" | "light" | "system";
  readonly locale?: string;
  readonly readOnly?: boolean;
  /** The sections to draw, when a test needs no others. */
  readonly only?: readonly string[];
}

/** Where a page from `startGallery` finds the gallery in the wanted state. */
export function galleryAddress({
  theme = "dark",
  locale = "en",
  readOnly = false,
  only = [],
}: GalleryState = {}): string {
  const wanted = new URLSearchParams({ theme, locale, ...(readOnly && { readOnly: "" }) });
  for (const section of only) wanted.append("only", section);
  return `${address}/${entry}?${wanted}`;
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
      await servePage(context, address, files);
      return context.newPage();
    },
    close: () => browser.close(),
  };
}

async function buildGallery(): Promise<ReadonlyMap<string, string | Uint8Array>> {
  const result = (await build({
    configFile: join(root, "vite.config.ts"),
    logLevel: "warn",
    build: {
      write: false,
      minify: false,
      rolldownOptions: {
        input: join(root, "src/web", entry),
        // The gallery has all languages from the start, which the page loads one by one.
        checks: { ineffectiveDynamicImport: false },
      },
    },
  })) as Rolldown.RolldownOutput;
  return new Map(
    result.output.map((file) => [file.fileName, file.type === "chunk" ? file.code : file.source]),
  );
}
