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

const GREY = 0x80;

/** Leaves a part of the screen out of the pixels of a region. */
function blank(pixels: Buffer, region: Box, { x, y, width, height }: Box): void {
  const left = Math.max(x - region.x, 0);
  const right = Math.min(x + width - region.x, region.width);
  const top = Math.max(y - region.y, 0);
  const bottom = Math.min(y + height - region.y, region.height);
  for (let row = top; left < right && row < bottom; row++)
    pixels.fill(GREY, (row * region.width + left) * 4, (row * region.width + right) * 4);
}

/** Pictures of the screen, and of windows also where others cover them. */
export async function createPictures({ root, alone, ask, extension, newId, settled, tell }: Display) {
  const composite = await extension("composite").catch(() => null);

  const pixelsOf = async (drawable: number, { x, y, width, height }: Box): Promise<Buffer> =>
    (await ask("GetImage", AS_PIXELS, drawable, x, y, width, height, ALL_PLANES)).data;

  function toPicture(data: Buffer, { width, height }: Box, scale: number): Picture {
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
    /** Leaves out what is to stay hidden, as it lies at that very moment. */
    async screen(region: Box, hidden: () => Promise<readonly Box[]>, scale = 1): Promise<Picture> {
      const [data, boxes] = await alone(() => Promise.all([pixelsOf(root, region), hidden()]));
      for (const box of boxes) blank(data, region, box);
      return toPicture(data, region, scale);
    },
    async window(id: number): Promise<Picture> {
      const region = { x: 0, y: 0, ...(await ask("GetGeometry", id)) };
      if (!composite) return toPicture(await pixelsOf(id, region), region, 1);
      const { Automatic } = composite.Redirect;
      composite.RedirectWindow(id, Automatic);
      await settled();
      const pixmap = newId();
      composite.NameWindowPixmap(id, pixmap);
      try {
        return toPicture(await pixelsOf(pixmap, region), region, 1);
      } finally {
        tell("FreePixmap", pixmap);
        composite.UnredirectWindow(id, Automatic);
      }
    },
  };
}
