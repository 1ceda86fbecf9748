/*
 * Builds one complete HTML page that colours oil fields on a Leaflet map by their production.
 * `exampleMapView` puts the translated labels, the language and the script into the markup. In the
 * page, `load` fetches the shapes and the CSV together, joins them on the field identifier and
 * replaces the layer; the retry button runs the same `load` again. The script reads its labels
 * from `text`, which therefore has to be declared ahead of it in the same tag.
 */
import type { Locale } from "../../i18n/locales";
import { instructionText } from "../../i18n/messages/instructions";
import { VIEW_MAP_MAX_ZOOM, VIEW_PACKAGE_ORIGINS } from "../../runtime/view-terms";

/** Where coworkers keep the example's page in a project. */
export const EXAMPLE_MAP_FILE = "work/ncs-map.html";

/**
 * The page adds `.css` and `.js` to this stem. It takes the first origin in the list, which has to
 * serve packages under `/npm/`; reordering the list changes where the page gets Leaflet.
 */
const LEAFLET = `${VIEW_PACKAGE_ORIGINS[0]}/npm/leaflet@1.9.4/dist/leaflet`;

const SCRIPT = String.raw`
const $ = (id) => document.getElementById(id);
const locale = document.documentElement.lang;
const bands = [[0, "#eff3ff"], [1, "#bdd7e7"], [5, "#6baed6"], [10, "#2171b5"]];
const colorOf = (amount) => amount === undefined ? "#999999" : bands.findLast(([from]) => amount >= from)[1];
const describe = (amount) => amount === undefined ? text.missing : amount.toLocaleString(locale) + " " + text.oil;

function readCsv(file) {
  const csv = file.replace(/^\uFEFF/, "").replaceAll("\r\n", "\n");
  const delimiter = csv.split("\n", 1)[0].includes(";") ? ";" : ",";
  const rows = [[""]];
  let quoted = false;
  for (let at = 0; at < csv.length; at++) {
    const row = rows.at(-1);
    if (csv[at] === '"' && !(quoted && csv[at + 1] === '"')) quoted = !quoted;
    else if (!quoted && csv[at] === delimiter) row.push("");
    else if (!quoted && csv[at] === "\n") rows.push([""]);
    else row[row.length - 1] += csv[at] === '"' ? csv[at++] : csv[at];
  }
  if (quoted) throw new Error("A quote has no end");
  const [headers, ...records] = rows.map((row) => row.map((cell) => cell.trim())).filter((row) => row.some(Boolean));
  return records.map((row) => Object.fromEntries(headers.map((header, index) => [header, row[index] ?? ""])));
}

async function read(path) {
  const response = await fetch(path, { credentials: "omit", signal: AbortSignal.timeout(10000) });
  if (!response.ok) throw new Error(path + " answered " + response.status);
  return response.text();
}

function oilByField(rows) {
  const amounts = new Map();
  for (const { prfYear, prfNpdidInformationCarrier: field, prfPrdOilNetMillSm3: oil } of rows) {
    const amount = Number(oil?.replace(",", "."));
    if (prfYear !== "2025" || !field || !oil || !Number.isFinite(amount) || amount < 0) continue;
    if (amounts.has(field)) throw new Error("Field " + field + " has two rows");
    amounts.set(field, amount);
  }
  return amounts;
}

let map, layer, moved = false;
function fit() {
  map.invalidateSize();
  if (layer && !moved) map.fitBounds(layer.getBounds());
}
function createMap() {
  map = L.map("map").setView([65, 5], 5);
  const tiles = location.href.split("/p/")[0] + "/tiles/{z}/{x}/{y}.png";
  L.tileLayer(tiles, { maxZoom: ${VIEW_MAP_MAX_ZOOM}, attribution: "© OpenStreetMap contributors" }).addTo(map);
  for (const type of ["pointerdown", "wheel", "keydown"])
    $("map").addEventListener(type, () => { moved = true; }, { passive: true });
  addEventListener("resize", fit);
}

async function load() {
  $("retry").disabled = true;
  $("status").textContent = text.loading;
  try {
    if (!window.L) throw new Error("Leaflet did not load");
    const [shapes, amounts] = await Promise.all([
      read("../data/maps/geojson/field.geojson").then(JSON.parse),
      read("../data/factpages/field/field_production_yearly.csv").then(readCsv).then(oilByField),
    ]);
    if (!shapes.features?.length) throw new Error("There are no fields");
    if (!map) createMap();
    const amountOf = ({ properties }) => amounts.get(String(properties.fldNpdidField));
    const next = L.geoJSON(shapes, {
      style: (field) => ({ color: "#333333", weight: 1, fillOpacity: 0.75, fillColor: colorOf(amountOf(field)) }),
      onEachFeature(field, shape) {
        const tip = document.createElement("span");
        tip.textContent = field.properties.fldName + ": " + describe(amountOf(field));
        shape.bindTooltip(tip);
      },
    });
    layer?.remove();
    layer = next.addTo(map);
    map.fitBounds(layer.getBounds());
    $("status").textContent = shapes.features.some((field) => amountOf(field) !== undefined) ? text.title : text.missing;
  } catch (error) {
    console.error(error);
    layer?.remove();
    layer = undefined;
    $("status").textContent = text.error;
  } finally {
    $("retry").disabled = false;
  }
}

document.title = $("title").textContent = text.title;
$("retry").textContent = text.retry;
$("source").textContent = text.source;
for (const [color, label] of [...bands.map(([from, color]) => [color, from + "+ " + text.oil]), ["#999999", text.missing]]) {
  const item = document.createElement("li");
  item.textContent = label;
  item.style.borderLeft = "1em solid " + color;
  $("legend").append(item);
}
$("retry").addEventListener("click", load);
load();
`.trim();

/** A whole page, from which coworkers learn how to show data as a view. */
export function exampleMapView(locale: Locale): string {
  // Gives a pair of name and text; `as const` keeps it a tuple, so that `Object.fromEntries` can
  // take the list of pairs.
  const textOf = (name: "title" | "loading" | "missing" | "error" | "retry" | "oil" | "source") =>
    [name, instructionText(`chat.views.example.${name}`, locale)] as const;
  // The script reads these names as properties of `text`. A name left out here would show up as
  // "undefined" in the page, since the script is a string that the type checker does not see.
  const names = ["title", "loading", "missing", "error", "retry", "oil", "source"] as const;
  const text = JSON.stringify(Object.fromEntries(names.map(textOf))).replaceAll("<", "\\u003c");
  // The inline script comes last because it looks up elements by id as soon as it runs. Leaflet's
  // tag comes before it without `async`, so the library has loaded or failed by then; if it
  // failed, `load` finds no `window.L` and shows the error text. `#map` needs its height from the
  // styles, since Leaflet does not size its container.
  return `<!doctype html>
<html lang="${locale}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title></title>
<link rel="stylesheet" href="${LEAFLET}.css">
<script src="${LEAFLET}.js"></script>
<style>
body { margin: 16px; font: 16px/1.5 system-ui, sans-serif; color: #222; background: #fff }
h1 { font-size: 20px }
#map { height: 65vh; min-height: 260px }
#legend { display: flex; flex-wrap: wrap; gap: 4px 16px; padding: 0; list-style: none }
#legend li { padding-left: 6px }
</style>
<h1 id="title"></h1>
<p id="status" role="status"></p>
<button id="retry" type="button"></button>
<div id="map"></div>
<ul id="legend"></ul>
<p id="source"></p>
<script>
const text = ${text};
${SCRIPT}
</script>
</html>`;
}
