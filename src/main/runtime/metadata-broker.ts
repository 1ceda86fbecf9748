/*
 * Opens a private endpoint that answers the request "models" with the platform's address and the
 * account's token, and publishes a provider of the endpoint's address. Each call of the provider
 * checks the socket and replaces an endpoint that is no longer ready. The stop is chained into the
 * lifetime's stopAfterRuntime, so the endpoint still answers while the Runtime shuts down.
 */
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { z } from "zod";
import { reportMainError } from "../process/errors";
import { reportHandoffFailure } from "./handoff";
import { type RunningEndpoint, startPrivateEndpoint } from "./private-endpoint";

/** Where the Runtime asks for the models of the person's account, and with what token. */
export const ModelMetadataReplySchema = z
  .object({
    platform_url: z.url({ protocol: /^https?$/ }).max(2048),
    token: z.string().min(1).max(16_384),
  })
  .nullable();

/** What stops with the application. */
export interface StopSequence {
  /** Runs the given stop of the Runtime, and after it what the Runtime needed until then. */
  stopAfterRuntime: (stopRuntime: () => Promise<void>) => Promise<void>;
}

export type EndpointProvider = () => Promise<PrivateEndpointAddress>;

/** Lets the Runtime ask for the account's token, for as long as the Runtime runs. */
export async function startMetadataBroker(
  lifetime: StopSequence,
  runtimeDirectory: string,
  platformUrl: string,
  token: () => Promise<string | null>,
  publish: (provider: EndpointProvider) => Promise<void> | void,
): Promise<void> {
  const start = () =>
    startPrivateEndpoint(runtimeDirectory, async (body) => {
      if (body !== "models") return null;
      const reply = { platform_url: platformUrl, token: await token() };
      // A null or empty token does not fit the schema, so the whole answer becomes null. The token
      // is fetched for each request and not kept.
      return ModelMetadataReplySchema.safeParse(reply).data ?? null;
    });

  let endpoint: RunningEndpoint | undefined;
  try {
    endpoint = await start();
  } catch (error) {
    reportMainError(error, { site: "main.metadata-broker" });
    return;
  }

  let preparing: Promise<PrivateEndpointAddress> | undefined;
  let stopping: Promise<void> | undefined;

  const prepare = async (): Promise<PrivateEndpointAddress> => {
    try {
      // A stop under way has to finish first, or it could close the endpoint whose address is
      // returned here.
      await stopping;
      if (!endpoint || !(await endpoint.socketReady())) {
        // The old endpoint stays in the variable until the new one runs. If the start fails, a
        // later stop can still close it.
        const old = endpoint;
        endpoint = await start();
        await old?.stop();
      }
      return { path: endpoint.path, secret: endpoint.secret };
    } catch (cause) {
      throw new Error("Could not prepare the private metadata endpoint", { cause });
    }
  };
  const stop = async () => {
    await preparing?.catch(() => {});
    const last = endpoint;
    endpoint = undefined;
    await last?.stop();
  };

  const { stopAfterRuntime } = lifetime;
  lifetime.stopAfterRuntime = async (stopRuntime) => {
    try {
      await stopAfterRuntime(stopRuntime);
    } finally {
      // Runs even when stopping the Runtime fails, and overlapping calls share one stop.
      stopping ??= stop().finally(() => {
        stopping = undefined;
      });
      await stopping;
    }
  };

  try {
    await publish(() => {
      // Calls that overlap share one preparation, so that they don't each start an endpoint.
      preparing ??= prepare().finally(() => {
        preparing = undefined;
      });
      return preparing;
    });
  } catch (error) {
    reportHandoffFailure(error);
  }
}
