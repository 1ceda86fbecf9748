import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defaultClientConditions, defineConfig, type Plugin } from "vite";
import { tokenStylesheet } from "./src/web/ui/stylesheet.ts";

/** Puts the design tokens where the page's stylesheet imports them. */
const designTokens: Plugin = {
  name: "mivo-design-tokens",
  enforce: "pre",
  transform(code, id) {
    if (id.endsWith("/src/web/styles.css"))
      return code.replace('@import "mivo:design-tokens";', tokenStylesheet);
  },
};

/** The script waits for the stylesheet: that one, being small, is asked for first and not behind the large one. */
const stylesheetFirst: Plugin = {
  name: "mivo-stylesheet-first",
  transformIndexHtml: {
    order: "post",
    handler: (html) =>
      html.replace(
        /(<script type="module".*?)(\s*<link rel="stylesheet".*?>)/s,
        (_, scripts, stylesheet) => `${stylesheet.trim()}\n    ${scripts}`,
      ),
  },
};

export default defineConfig({
  root: "src/web",
  plugins: [designTokens, stylesheetFirst, react(), tailwindcss()],
  // The markdown parser runs in a worker too, where it must not look for a document.
  resolve: { conditions: ["worker", ...defaultClientConditions] },
  build: {
    outDir: "../../dist/web",
    emptyOutDir: true,
    target: "es2023",
    // The page's policy allows no data: fonts, and every file of the bundle is read from the disk anyway.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 4000,
    rolldownOptions: {
      output: {
        codeSplitting: {
          // Else what several screens share lies in many small files, and the first screen waits for each. Each group
          // takes what is left of all that its screen needs, so the smaller the screen, the further ahead it stands.
          groups: [
            // Three files in place of one: Chromium compiles them side by side. What must run first lies in the first.
            {
              name: "first",
              tags: ["$initial"],
              test: /[\\/]node_modules[\\/]|[\\/]web[\\/](?:first-requests|no-eval)\.ts$/,
              priority: 6,
            },
            { name: "shared", tags: ["$initial"], test: /[\\/]packages[\\/]shared[\\/]/, priority: 5 },
            { name: "start", tags: ["$initial"], priority: 4 },
            { name: "needs-you", test: /[\\/]web[\\/]needs-you[\\/]inbox[\\/]screen\.tsx$/, priority: 3 },
            { name: "new-chat", test: /[\\/]web[\\/]new-chat[\\/]screen\.tsx$/, priority: 2 },
            { name: "chat", test: /[\\/]web[\\/]chat[\\/]screen[\\/]routes\.tsx$/, priority: 1 },
            // A language needs none of them.
            { name: "screens", test: (id) => !id.includes("/i18n/catalogs/"), minShareCount: 2 },
          ],
        },
      },
    },
  },
  worker: { format: "es" },
});
