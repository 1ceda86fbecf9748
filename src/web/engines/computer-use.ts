/*
 * Sends requests about computer use over the bridge and checks the replies against shared schemas.
 * The exported wrappers go through `callComputerUse`, which may throw; they catch that, report it
 * under a site of their own and hand back a plain result, so that screens need no error handling
 * around them.
 */
import {
  type ComputerUsePermissionState,
  ComputerUsePermissionStateSchema,
  type ComputerUseRequest,
  type RememberedBrowsers,
  RememberedBrowsersSchema,
} from "@mivo/shared/bridge/computer-use";
import { ComputerUseDoneSchema } from "@mivo/shared/bridge/requests/computer-use";
import { reportHandledError } from "@mivo/shared/report/handled";
import { bridgeOf } from "../device/bridge";

/**
 * `value` can be read only after `ok` was checked. The error itself is not passed on, only
 * reported.
 */
type Reading<Value> = { readonly ok: true; readonly value: Value } | { readonly ok: false };

/** Asks the main process, which has the screen. Fails in a browser. */
export async function callComputerUse(request: ComputerUseRequest): Promise<unknown> {
  const ask = bridgeOf()?.computerUse;
  // Thrown in an async function, so it arrives as a rejection, just like a failure of the bridge
  // call itself.
  if (!ask) throw new Error("Computer use is unavailable");
  return ask(request);
}

/** The browsers that coworkers may use. */
export async function listComputerUseBrowsers(): Promise<Reading<RememberedBrowsers["browsers"]>> {
  try {
    // Parsing stands inside the `try`, so a reply of the wrong shape counts as a failed reading.
    const reply = RememberedBrowsersSchema.parse(await callComputerUse({ action: "browsers" }));
    return { ok: true, value: reply.browsers };
  } catch (error) {
    reportHandledError(error, { site: "settings.browsers.load" });
    return { ok: false };
  }
}

/**
 * Resolves to the reply's own `ok`; a failed call or malformed reply is reported and gives false.
 */
export async function removeComputerUseBrowser(key: string): Promise<boolean> {
  try {
    return ComputerUseDoneSchema.parse(await callComputerUse({ action: "removeBrowser", key })).ok;
  } catch (error) {
    reportHandledError(error, { site: "settings.browsers.remove" });
    return false;
  }
}

export async function readComputerUsePermissions(): Promise<Reading<ComputerUsePermissionState>> {
  try {
    const reply = await callComputerUse({ action: "permissions" });
    return { ok: true, value: ComputerUsePermissionStateSchema.parse(reply) };
  } catch (error) {
    reportHandledError(error, { site: "settings.browsers.permissions" });
    return { ok: false };
  }
}

/** Restarts Mivo, if a permission still waits for that. */
export async function restartComputerUse(): Promise<void> {
  try {
    await callComputerUse({ action: "restart" });
  } catch (error) {
    reportHandledError(error, { site: "settings.browsers.restart" });
  }
}
