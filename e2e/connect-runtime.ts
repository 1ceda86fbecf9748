import { ConnectionSchema } from "@mivo/shared/bridge/contract";
import type { Page } from "playwright-core";
import { connectClient, type TestClient } from "../platform/runtime/src/daemon/testing";

/** Speaks with the Runtime as the page itself does. */
export async function connectRuntime(page: Page): Promise<TestClient> {
  return connectClient(ConnectionSchema.parse(await page.evaluate(() => window.mivo?.connection())));
}
