import type { Box, Display } from "./display";
import { encodePng } from "./png";

const AS_PIXELS = 2;
const ALL_PLANES = 0xffffffff;

/** Pictures of the screen, and of windows also where others cover them. */
export async function createPictures({ root, ask, extension, newId, settled, tell }: Display) {
  const composite = await extension("composite").catch(() => null);

  async function take(drawable: number, { x, y, width, height }: Box, scale: number): Promise<Buffer> {
    const { data } = await ask("GetImage", AS_PIXELS, drawable, x, y, width, height, ALL_PLANES);
    return encodePng({ width, height }, data, scale);
  }

  return {
    screen: (region: Box, scale = 1) => take(root, region, scale),
    async window(id: number): Promise<Buffer> {
      const region = { x: 0, y: 0, ...(await ask("GetGeometry", id)) };
      if (!composite) return take(id, region, 1);
      const { Automatic } = composite.Redirect;
      composite.RedirectWindow(id, Automatic);
      await settled();
      const pixmap = newId();
      composite.NameWindowPixmap(id, pixmap);
      try {
        return await take(pixmap, region, 1);
      } finally {
        tell("FreePixmap", pixmap);
        composite.UnredirectWindow(id, Automatic);
      }
    },
  };
}
