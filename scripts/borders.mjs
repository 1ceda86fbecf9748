// `npm run check` refuses an import that runs upward, by the order of areas that stands here for each part of Mivo.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative, resolve, sep } from "node:path";
import { fileURLToPath } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));

/** What must run without React: in a worker, in a test, in whatever comes. */
const WITHOUT_REACT = ["chat/tools", "chat/transcript/model"];

/**
 * From the ground up: an area may import itself and those before it. "." are the files beside the areas. Where services
 * reach each other through a context, only `types` of it may be imported from above.
 */
const ORDERS = [
  {
    folder: "src/web",
    areas: [
      ["hooks", "device"],
      ["i18n/catalogs", "i18n"],
      ["telemetry", "router"],
      ["ui"],
      ["stores"],
      ["report", "window", "runtime", "updates"],
      ["engines", "limits", "coworkers", "tasks", "marketplace", "connectors"],
      ["sync", "account"],
      ["chat/markdown", "chat/tools"],
      ["chat/transcript/model", "chat/wording"],
      ["chat/delivery"],
      ["needs-you"],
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
    ],
  },
  {
    folder: "src/main",
    mayTakeTypes: true,
    areas: [
      ["process", "app"],
      ["runtime"],
      ["folders", "files"],
      ["account", "window", "marketplace", "connectors"],
      ["computer-use", "engines", "dictation", "updates"],
      ["voice", "phone"],
      ["telemetry", "storage"],
      ["start"],
      ["."],
    ],
  },
  {
    folder: "platform/runtime/src",
    mayTakeTypes: true,
    areas: [
      [".", "runtime"],
      ["store", "records", "folders"],
      ["account", "harness", "ai-accounts", "attachments", "permissions", "secrets"],
      ["connectors", "computer-use", "views", "search"],
      ["limits", "memory"],
      ["coworkers"],
      ["sessions"],
      ["limit-patterns", "continuation", "learning", "marketplace", "proposals", "schedules", "usage-limits"],
      ["lifecycle", "phone-calls", "relay"],
      ["tools"],
      ["daemon"],
      ["command-line"],
    ],
  },
];

const IMPORT = /\b(?:from|import)\s*\(?\s*"([^"\n]+)"/g;
const TYPE_IMPORT = /^(?:import|export) type [^;]*;/gm;

function wrongImports({ folder, areas: ranks, mayTakeTypes }) {
  const areas = ranks.flat();
  const top = join(root, folder);

  /** The most particular area that a file lies in. */
  function areaOf(path) {
    for (let place = dirname(path); ; place = dirname(place)) {
      const area = place.split(sep).join("/");
      if (areas.includes(area) || area === ".") return area;
    }
  }

  function wrongIn(file) {
    const path = relative(top, file);
    const area = areaOf(path);
    if (area === "." && dirname(path) !== ".")
      return [`${folder}/${path} lies in no known area: give it a place in scripts/borders.mjs`];
    const text = readFileSync(file, "utf8");
    return [...(mayTakeTypes ? text.replace(TYPE_IMPORT, "") : text).matchAll(IMPORT)].flatMap(([, name]) => {
      if (/^react(?:-dom)?(?:\/|$)/.test(name))
        return WITHOUT_REACT.includes(area) ? [`${path} imports React, and ${area} does without`] : [];
      if (!name.startsWith(".")) return [];
      const target = resolve(dirname(file), name);
      // A folder stands for its index file.
      const other = areaOf(relative(top, existsSync(`${target}/index.ts`) ? `${target}/index.ts` : target));
      return areas.indexOf(other) > areas.indexOf(area)
        ? [`${folder}/${path} imports ${name}: ${area} lies below ${other}`]
        : [];
    });
  }

  return readdirSync(top, { recursive: true, withFileTypes: true })
    .filter(
      (entry) => entry.isFile() && /\.tsx?$/.test(entry.name) && !/\.(?:test|bench)\.tsx?$/.test(entry.name),
    )
    .flatMap((entry) => wrongIn(join(entry.parentPath, entry.name)));
}

const wrong = ORDERS.flatMap(wrongImports);
for (const line of wrong) console.error(line);
if (wrong.length > 0) process.exit(1);
