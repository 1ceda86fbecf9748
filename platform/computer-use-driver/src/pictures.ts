import type { Box, Display } from "./display";
import { encodePng, shrink } from "./png";

const AS_PIXELS = 2;
const ALL_PLANES = 0xffffffff;

/** Models make larger pictures smaller by themselves, and then take places in them for others. */
const MAX_SIDE = 2000;

export interface Picture {
  readonly png: Buffer;
  /** How many pixels of the screen one of the picture stands for. */
  readonly times: number;
}

/** Pictures of the screen, and of windows also where others cover them. */
export async function createPictures({ root, ask, extension, newId, settled, tell }: Display) {
  const composite = await extension("composite").catch(() => null);

  async function take(drawable: number, { x, y, width, height }: Box, scale: number): Promise<Picture> {
    const { data } = await ask("GetImage", AS_PIXELS, drawable, x, y, width, height, ALL_PLANES);
    const side = Math.max(width, height);
    if (side <= MAX_SIDE) {
      const enlarged = side * scale <= MAX_SIDE ? scale : 1;
      return { png: encodePng({ width, height }, data, enlarged), times: 1 / enlarged };
    }
    const times = Math.ceil(side / MAX_SIDE);
    const { pixels, ...size } = shrink({ width, height }, data, times);
    return { png: encodePng(size, pixels), times };
  }

  return {
    screen: (region: Box, scale = 1) => take(root, region, scale),
    async window(id: number): Promise<Picture> {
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
