import { guardLazyImport } from "../device/app-updated";
import { loadTexts } from "./catalogs/index";
import { getTextLocale } from "./store";

/**
 * Loads a part of the page, and all texts with it: the page begins with those alone that its first part names. Also a
 * change of the language brings all, so there are all texts from then on, whatever language the page is in.
 */
export async function loadPart<T>(load: () => Promise<T>): Promise<T> {
  const [part] = await Promise.all([guardLazyImport(load), loadTexts(getTextLocale())]);
  return part;
}
