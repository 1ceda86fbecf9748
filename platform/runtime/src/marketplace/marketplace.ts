import type { RuntimeContext } from "../context";
import { createInstalls, type Installs } from "./installs";
import { createPublications, type Publications } from "./publications";

/** What goes to the marketplace from this computer, and what comes from there. */
export interface Marketplace {
  readonly publications: Publications;
  readonly installs: Installs;
}

export const createMarketplace = (
  context: Pick<RuntimeContext, "directory" | "database" | "records" | "now" | "log">,
): Marketplace => ({ publications: createPublications(context), installs: createInstalls(context) });
