// `npm run check` refuses an import that runs upward inside the page, by the one order of its areas that stands here.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative, resolve, sep } from "node:path";
import { fileURLToPath } from "node:url";

const web = join(dirname(dirname(fileURLToPath(import.meta.url))), "src/web");

/** From the ground up: an area may import itself and those before it. */
const AREAS = [
  ["hooks", "device"],
  ["i18n/catalogs", "i18n"],
  ["telemetry", "router"],
  ["ui"],
  ["stores"],
  ["report", "window", "runtime", "updates"],
  ["engines", "limits", "coworkers", "tasks", "needs-you", "marketplace", "connectors"],
  ["sync", "account"],
  ["chat/markdown", "chat/tools"],
  ["chat/transcript/model", "chat/wording"],
  ["chat/delivery"],
  ["chat/open"],
  ["chat/attachments", "voice", "dictation"],
  ["chat/transcript", "chat/notices", "chat/composer"],
  ["actions"],
  ["tasks/views", "limits/proposals"],
  ["chat/views", "chat/panel"],
  ["chat/screen"],
  ["report/dialog"],
  ["projects"],
  ["coworkers/pages", "connectors/pages", "marketplace/pages", "needs-you/inbox", "activity", "health"],
  ["new-chat", "settings", "first-run"],
  ["shell"],
  [".", "gallery"],
].flat();

/** What must run without React: in a worker, in a test, in whatever comes. */
const WITHOUT_REACT = ["chat/tools", "chat/transcript/model"];

/** The most particular area that a file lies in. */
function areaOf(path) {
  for (let folder = dirname(path); ; folder = dirname(folder)) {
    const area = folder.split(sep).join("/");
    if (AREAS.includes(area) || area === ".") return area;
  }
}

const IMPORT = /\b(?:from|import)\s*\(?\s*"([^"\n]+)"/g;

function wrongImports(file) {
  const path = relative(web, file);
  const area = areaOf(path);
  if (area === "." && dirname(path) !== ".")
    return [`${path} lies in no known area: give it a place in scripts/borders.mjs`];
  return [...readFileSync(file, "utf8").matchAll(IMPORT)].flatMap(([, name]) => {
    if (/^react(?:-dom)?(?:\/|$)/.test(name))
      return WITHOUT_REACT.includes(area) ? [`${path} imports React, and ${area} does without`] : [];
    if (!name.startsWith(".")) return [];
    const target = resolve(dirname(file), name);
    // A folder stands for its index file.
    const other = areaOf(relative(web, existsSync(`${target}/index.ts`) ? `${target}/index.ts` : target));
    return AREAS.indexOf(other) > AREAS.indexOf(area)
      ? [`${path} imports ${name}: ${area} lies below ${other}`]
      : [];
  });
}

const files = readdirSync(web, { recursive: true, withFileTypes: true })
  .filter(
    (entry) => entry.isFile() && /\.tsx?$/.test(entry.name) && !/\.(?:test|bench)\.tsx?$/.test(entry.name),
  )
  .map((entry) => join(entry.parentPath, entry.name));
const wrong = files.flatMap(wrongImports);
for (const line of wrong) console.error(line);
if (wrong.length > 0) process.exit(1);
