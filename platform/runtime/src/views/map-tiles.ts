import { VIEW_MAP_MAX_ZOOM } from "@mivo/shared/runtime/view-terms";

// Public map servers refuse pages that do not say where they come from, as views never do. So the Runtime asks for them.

const PATH = /^(\d{1,2})\/(\d{1,6})\/(\d{1,6})\.png$/;
const MAX_TILE_BYTES = 1024 * 1024;
const WAIT_MS = 10_000;
/** The makers of the map ask everybody to load a tile once. */
const MAX_KEPT = 400;

/** Gives a tile of the map by its place; null where there is none, or none to be had. */
export type MapTiles = (path: string) => Promise<Uint8Array | null>;

export function createMapTiles(server = "https://tile.openstreetmap.org"): MapTiles {
  const kept = new Map<string, Promise<Uint8Array | null>>();

  async function load(path: string): Promise<Uint8Array | null> {
    const response = await fetch(`${server}/${path}`, {
      headers: { "user-agent": "Mivo" },
      signal: AbortSignal.timeout(WAIT_MS),
    });
    if (!response.ok || !response.headers.get("content-type")?.startsWith("image/png")) return null;
    const tile = new Uint8Array(await response.arrayBuffer());
    return tile.length <= MAX_TILE_BYTES ? tile : null;
  }

  return async (path) => {
    const [zoom = Number.POSITIVE_INFINITY, ...place] = PATH.exec(path)?.slice(1).map(Number) ?? [];
    if (zoom > VIEW_MAP_MAX_ZOOM || place.some((index) => index >= 2 ** zoom)) return null;
    const tile = kept.get(path) ?? load(path).catch(() => null);
    kept.delete(path);
    kept.set(path, tile);
    for (const oldest of kept.keys()) {
      if (kept.size <= MAX_KEPT) break;
      kept.delete(oldest);
    }
    const content = await tile;
    // Another try may have more luck.
    if (!content) kept.delete(path);
    return content;
  };
}
