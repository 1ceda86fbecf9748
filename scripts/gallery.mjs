// `node scripts/gallery.mjs`: every piece of the user interface in every state, in a window to try them.
// With `--pictures` it takes pictures into .cache/gallery instead: both themes, on a desktop and on a phone.
import { join } from "node:path";
import { runnerImport } from "vite";
import { root } from "./setup.mjs";

const { module } = await runnerImport(join(root, "e2e/gallery.ts"), { root, configFile: false });

const wantsPictures = process.argv.includes("--pictures");
const { startGallery, galleryAddress } = module;
const gallery = await startGallery({ headless: wantsPictures });
if (wantsPictures) {
  const screens = {
    desktop: { viewport: { width: 1100, height: 800 } },
    phone: { viewport: { width: 390, height: 844 }, deviceScaleFactor: 2, hasTouch: true, isMobile: true },
  };
  for (const [screen, options] of Object.entries(screens)) {
    const page = await gallery.newPage(options);
    for (const theme of ["dark", "light"]) {
      await page.goto(galleryAddress({ theme }));
      const path = join(root, `.cache/gallery/${screen}-${theme}.png`);
      await page.screenshot({ path, fullPage: true });
      console.log(path);
    }
  }
  await gallery.close();
} else {
  const page = await gallery.newPage({ viewport: null });
  page.on("close", () => gallery.close());
  await page.goto(galleryAddress());
}
