// Draws the application's icons and tray images from the mascot's mark into resources/, and the pictures of the page
// that ends a sign-in into the main process. Run it when the mascot has changed.
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { deflateSync } from "node:zlib";
import { chromium } from "playwright-core";
import sharp from "sharp";
import { runnerImport } from "vite";
import { root, setUp } from "./setup.mjs";

await setUp();

const load = async (name) => {
  const file = join(root, "src/web/ui/mascot", name);
  return (await runnerImport(file, { root, configFile: false })).module;
};
const { mivoMark } = await load("heads.ts");
const { svgFile } = await load("svg-file.ts");
const { POSES } = await load("poses.ts");

const mark = (size, y) => ({
  width: size,
  height: size,
  shape: { transform: `translate(${size / 2} ${y})`, shapes: [mivoMark] },
});
/** The mark on a tile whose colour tells the builds apart. */
const tile = (fill) => {
  const { width, height, shape } = mark(176, 98);
  const back = {
    d: "M40 4H136A36 36 0 0 1 172 40V136A36 36 0 0 1 136 172H40A36 36 0 0 1 4 136V40A36 36 0 0 1 40 4Z",
    fill,
  };
  return { width, height, shape: { shapes: [back, shape] } };
};

const { findChromium } = await import("../dist/desktop-host/chromium.js");
const browser = await chromium.launch({ executablePath: findChromium(process.env) });

/** What the page's theme colours otherwise; these suit a light and a dark page. */
const THING_COLOURS = {
  raised: "#80808033",
  "cat-disc": "#dededc",
  canvas: "#1a1a1a",
  accent: "#f5a524",
  danger: "#f87171",
};

/** Mivo leans on this one, so nothing of him may show through. */
const LEDGE_COLOURS = { ...THING_COLOURS, raised: "#b5b3ad" };

async function draw(picture, size, colours = THING_COLOURS) {
  const page = await browser.newPage({ viewport: { width: size, height: size } });
  const svg = svgFile(picture).replace(/var\(--color-([\w-]+)\)/g, (_, name) => colours[name]);
  const source = `data:image/svg+xml,${encodeURIComponent(svg)}`;
  await page.setContent(
    `<body style="margin:0"><img src="${source}" width="${size}" height="${size}" style="display:block">`,
  );
  const png = await page.screenshot({ omitBackground: true });
  await page.close();
  return png;
}

/** Windows takes a PNG inside its own file of icons. */
function toIco(png) {
  const header = Buffer.alloc(22);
  // One icon of 256 x 256 pixels (written as 0), 32 bits each, right after this header.
  for (const [at, value] of [
    [2, 1],
    [4, 1],
    [10, 1],
    [12, 32],
    [18, 22],
  ])
    header.writeUInt16LE(value, at);
  header.writeUInt32LE(png.length, 14);
  return Buffer.concat([header, png]);
}

/** As an X server takes it: width, height, and the colour of each dot, in words of 32 bits. */
async function toXIcon(png) {
  const { data, info } = await sharp(png).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  const words = new Uint32Array(2 + info.width * info.height);
  words.set([info.width, info.height]);
  for (let at = 0; at < data.length; at += 4)
    words[2 + at / 4] = (data[at + 3] << 24) | (data[at] << 16) | (data[at + 1] << 8) | data[at + 2];
  return deflateSync(new Uint8Array(words.buffer));
}

const save = (name, bytes) => writeFileSync(join(root, "resources", name), bytes);
mkdirSync(join(root, "resources/icons"), { recursive: true });
for (const size of [16, 32]) save(`tray-${size}.png`, await draw(mark(136, 76), size));
for (const [name, fill] of [
  ["icon-dev", "#5b8def"],
  ["icons/icon", "#fff3dc"],
  ["icons/icon-preview", "#2f2a3a"],
]) {
  save(`${name}.png`, await draw(tile(fill), 512));
  save(`${name}.ico`, toIco(await draw(tile(fill), 256)));
}

save("icons/window.argb", await toXIcon(await draw(tile("#fff3dc"), 64)));

const dataUrl = async (pose, size, colours) =>
  `"data:image/png;base64,${(await draw(POSES[pose], size, colours)).toString("base64")}"`;
writeFileSync(
  join(root, "packages/shared/src/account/callback-pictures.ts"),
  `// Drawn by scripts/icons.mjs.
export const CALLBACK_PICTURES = {
  done:
    ${await dataUrl("laptop", 320)},
  error:
    ${await dataUrl("errorMark", 224, LEDGE_COLOURS)},
};
`,
);
await browser.close();
