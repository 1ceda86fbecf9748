import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";
import { startServices } from "./server";

const NEXT_TRY_MS = 300;

const { values } = parseArgs({
  options: {
    port: { type: "string", default: "0" },
    folder: { type: "string" },
    releases: { type: "string" },
    "api-origin": { type: "string" },
  },
});
const port = Number(values.port);

// However the program that started this one comes to its end.
process.once("disconnect", () => process.exit());

// Several may be started for one port and folder. One answers; when it ends, the next goes on from the folder.
if (!(await answers())) {
  console.log(await describeOther());
  while (!(await answers())) await sleep(NEXT_TRY_MS);
}

async function answers(): Promise<boolean> {
  try {
    const { folder, releases, "api-origin": apiOrigin } = values;
    await startServices({ port, folder, releases, apiOrigin });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    return false;
  }
}

async function describeOther(): Promise<string> {
  const signal = AbortSignal.timeout(2000);
  const health = await fetch(`http://127.0.0.1:${port}/health`, { signal }).catch(() => null);
  return health?.ok
    ? "Codes that Mivo would send by e-mail are printed where the first Mivo was started."
    : `Another program uses port ${port}: until it ends, nobody can sign in to Mivo.`;
}
