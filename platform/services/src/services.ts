import { parseArgs } from "node:util";
import { startServices } from "./server";

const { values } = parseArgs({
  options: {
    port: { type: "string", default: "0" },
    folder: { type: "string" },
    "api-origin": { type: "string" },
  },
});

const services = await startServices({
  port: Number(values.port),
  folder: values.folder,
  apiOrigin: values["api-origin"],
});
console.log(`Mivo's services answer at ${services.origin}`);

for (const signal of ["SIGINT", "SIGTERM"] as const)
  process.once(signal, () => services.close().then(() => process.exit(0)));
