import { runInNewContext } from "node:vm";
import { expect, it, vi } from "vitest";
import { exampleMapView } from "./example-map";

/**
 * The first data row has a decimal comma and a quoted cell with doubled quotes, a delimiter and a
 * line break inside it. Field 2 has a row for 2024 alone, so it counts as missing for 2025; `;;;`
 * is dropped as blank; field 3 has a real zero.
 */
const CSV = [
  "\uFEFFprfYear;prfNpdidInformationCarrier;prfPrdOilNetMillSm3;note",
  '2025;1;12,5;"a ""quoted"";\r\nnote"',
  "2024;2;9;",
  ";;;",
  "2025;3;0;",
].join("\r\n");
const field = (id: number) => ({ properties: { fldNpdidField: id, fldName: `Field ${id}` } });

/** Runs the page's script on a few stand-ins for what a browser and the map library give it. */
function openPage(files: Record<string, string>) {
  const elements: Record<string, Record<string, unknown>> = {};
  const element = () => ({ style: {}, append: vi.fn(), addEventListener: vi.fn() });
  const layer = { addTo: () => layer, getBounds: () => [], remove: vi.fn(), setView: () => layer };
  const geoJSON = vi.fn((_shapes: object, _options: MapOptions) => layer);
  // `map` is declared on the next line, which works because `setView` reads it later, when the
  // page's script runs.
  const window = { L: { geoJSON, tileLayer: () => layer, map: () => ({ ...layer, setView: () => map }) } };
  const map = { fitBounds: vi.fn() };
  // The pattern needs a `<script>` tag without attributes, so it passes over the Leaflet tag,
  // which has a `src`.
  runInNewContext(/<script>([\s\S]*)<\/script>/.exec(exampleMapView("pt-BR"))?.[1] ?? "", {
    window,
    L: window.L,
    AbortSignal,
    addEventListener: vi.fn(),
    console: { error: vi.fn() },
    location: { href: "http://127.0.0.1/views/secret/p/maps/ncs-map.html" },
    document: {
      documentElement: { lang: "pt-BR" },
      getElementById: (id: string) => (elements[id] ??= element()),
      createElement: element,
    },
    fetch: async (path: string) => ({ ok: path in files, status: 404, text: async () => files[path] }),
  });
  return { elements, geoJSON, layer };
}
interface MapOptions {
  style(shape: object): { readonly fillColor: string };
  onEachFeature(shape: object, on: { bindTooltip(tip: { readonly textContent: string }): void }): void;
}

it("gives coworkers a page that works: it joins data with shapes, and says when something is missing", async () => {
  const shapes = JSON.stringify({ features: [field(1), field(2), field(3)] });
  const { elements, geoJSON } = openPage({
    "../data/maps/geojson/field.geojson": shapes,
    "../data/factpages/field/field_production_yearly.csv": CSV,
  });
  // `load` disables the button at once and enables it in its `finally`, so false marks the end of
  // a success and of a failure alike.
  await vi.waitFor(() => expect(elements.retry?.disabled).toBe(false));
  expect(elements.status?.textContent).toBe("Campos da plataforma norueguesa · produção de petróleo em 2025");
  const options = geoJSON.mock.calls[0]?.[1] as MapOptions;
  const shown = [1, 2, 3].map((id) => {
    const bindTooltip = vi.fn<(tip: { readonly textContent: string }) => void>();
    options.onEachFeature(field(id), { bindTooltip });
    return [options.style(field(id)).fillColor, bindTooltip.mock.calls[0]?.[0].textContent];
  });
  // 12.5 reaches the band from 10, zero falls into the band from 0, and a missing amount is grey.
  expect(shown).toEqual([
    ["#2171b5", "Field 1: 12,5 milhões de Sm³ de petróleo (2025)"],
    ["#999999", "Field 2: Sem dados correspondentes de produção de petróleo em 2025"],
    ["#eff3ff", "Field 3: 0 milhões de Sm³ de petróleo (2025)"],
  ]);

  // Without the CSV, one of the two reads throws, which rejects the whole load even though the
  // shapes are there.
  const without = openPage({ "../data/maps/geojson/field.geojson": shapes });
  await vi.waitFor(() => expect(without.elements.retry?.disabled).toBe(false));
  expect(without.elements.status?.textContent).toMatch(/^Não foi possível carregar o mapa\./);
});
