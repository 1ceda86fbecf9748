import { connect } from "node:net";
import { text } from "node:stream/consumers";
import { type RegistryEntry, RegistryPageSchema } from "@mivo/shared/connectors/registry";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { z } from "zod";
import type { DesktopServices } from "../daemon/desktop-services";
import { refuse } from "../refusal";

const TIMEOUT_MS = 15_000;
const MAX_PAGES = 200;

const PlatformSchema = z.object({ platform_url: z.string(), token: z.string() }).nullable();

/** Asks the application for the address and the token with which this account's services are reached. */
async function askForPlatform({ path, secret }: PrivateEndpointAddress, signal: AbortSignal) {
  const socket = connect(path);
  const stop = () => socket.destroy(new Error("The application did not answer"));
  signal.addEventListener("abort", stop, { once: true });
  try {
    socket.write(`${JSON.stringify({ secret, body: "models" })}\n`);
    return PlatformSchema.parse(JSON.parse(await text(socket)));
  } finally {
    signal.removeEventListener("abort", stop);
  }
}

/** Finds an entry of the connector catalog, at once where it has that name. Refuses with `runtime_unreachable` when the catalog does not answer. */
export async function findCatalogEntry(
  { modelMetadataHost }: Pick<DesktopServices, "modelMetadataHost">,
  id: string,
  name: string,
): Promise<RegistryEntry | null> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  try {
    const platform = modelMetadataHost && (await askForPlatform(modelMetadataHost, signal));
    if (!platform) throw new Error("Nobody is signed in");
    // The person may have changed the name.
    for (const q of [name, ""]) {
      let cursor: string | null = null;
      for (let page = 0; page < MAX_PAGES; page++) {
        const query = new URLSearchParams({
          local: "1",
          ...(q && { q }),
          ...(cursor === null ? {} : { cursor }),
        });
        const response = await fetch(new URL(`/connectors/directory?${query}`, platform.platform_url), {
          headers: { authorization: `Bearer ${platform.token}` },
          redirect: "error",
          signal,
        });
        const { entries, next_cursor } = RegistryPageSchema.parse(await response.json());
        const entry = entries.find((candidate) => candidate.id === id);
        if (entry) return entry;
        if (next_cursor === null || next_cursor === cursor) break;
        cursor = next_cursor;
      }
    }
    return null;
  } catch {
    return refuse("runtime_unreachable", "The connector catalog does not answer");
  }
}
