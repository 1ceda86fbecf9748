import type { Box, Display } from "./display";
import { numbersIn, VIEWABLE } from "./windows";

/** What lies on the screen, such as a window in its frame, with the parts in which it shows. */
export interface Layer {
  readonly id: number;
  readonly shown: readonly Box[];
}

const ONLY_FOR_INPUT = 2;
/** Colours with an alpha channel, through which what lies below may show. */
const WITH_ALPHA = 32;

export const overlap = (one: Box, other: Box): boolean =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height;

/** What is left of a box in which another one lies. */
function cutOut(box: Box, hole: Box): readonly Box[] {
  if (!overlap(box, hole)) return [box];
  const left = Math.max(box.x, hole.x);
  const right = Math.min(box.x + box.width, hole.x + hole.width);
  const top = Math.max(box.y, hole.y);
  const bottom = Math.min(box.y + box.height, hole.y + hole.height);
  return [
    { ...box, height: top - box.y },
    { ...box, y: bottom, height: box.y + box.height - bottom },
    { x: box.x, y: top, width: left - box.x, height: bottom - top },
    { x: right, y: top, width: box.x + box.width - right, height: bottom - top },
  ].filter(({ width, height }) => width > 0 && height > 0);
}

/** What shows on the screen, and where. */
export async function createLayers({ root, ask, extension, property }: Display) {
  const shape = await extension("shape");

  const outlineOf = (id: number): Promise<readonly Box[]> =>
    new Promise((resolve) =>
      shape.GetRectangles(id, shape.Kind.Bounding, (error, found) =>
        resolve(error ? [] : found.rectangles.map(([x, y, width, height]) => ({ x, y, width, height }))),
      ),
    );

  /** Those parts of a window through which nothing shows, as its program tells. */
  async function opaqueParts(id: number): Promise<readonly Box[]> {
    const { children } = await ask("QueryTree", id);
    const owners = [id, ...children];
    const told = await Promise.all(owners.map((owner) => property(owner, "_NET_WM_OPAQUE_REGION")));
    const at = told.findIndex(Boolean);
    const numbers = numbersIn(told[at] ?? null);
    const inside = await ask("TranslateCoordinates", owners[at] ?? id, id, 0, 0);
    return Array.from({ length: numbers.length / 4 }, (_, index) => {
      const [x = 0, y = 0, width = 0, height = 0] = numbers.slice(index * 4);
      return { x: x + inside.destX, y: y + inside.destY, width, height };
    });
  }

  async function read(id: number) {
    const { mapState, klass } = await ask("GetWindowAttributes", id);
    if (mapState !== VIEWABLE || klass === ONLY_FOR_INPUT) return null;
    const [{ xPos, yPos, borderWidth, depth }, outline] = await Promise.all([
      ask("GetGeometry", id),
      outlineOf(id),
    ]);
    const onScreen = (box: Box) => ({
      ...box,
      x: box.x + xPos + borderWidth,
      y: box.y + yPos + borderWidth,
    });
    const covering = depth === WITH_ALPHA ? await opaqueParts(id) : outline;
    return { id, outline: outline.map(onScreen), covering: covering.map(onScreen) };
  }

  return async (): Promise<readonly Layer[]> => {
    const { children } = await ask("QueryTree", root);
    // One may close meanwhile.
    const found = await Promise.all(children.map((id) => read(id).catch(() => null)));
    const above: Box[] = [];
    return found
      .filter((layer) => layer !== null)
      .reverse()
      .map(({ id, outline, covering }) => {
        const shown = above.reduce<readonly Box[]>(
          (parts, hole) => parts.flatMap((part) => cutOut(part, hole)),
          outline,
        );
        above.push(...covering);
        return { id, shown };
      });
  };
}
