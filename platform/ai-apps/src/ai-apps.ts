import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import { runAppCommand } from "./app-command";
import { writeCommands } from "./commands";
import { stateFolder } from "./condition";
import { startModelServer } from "./model-server";

const USAGE = `Scripted AI apps.
  ai-apps commands <folder>   writes a command for each app into the folder, to stand first on PATH
  ai-apps model [<port>]      serves a scripted model that speaks like OpenAI's, for a real AI app
  ai-apps <app> <arguments>   runs an app: ${EngineIdSchema.options.join(", ")}
`;

const BROWSER_MS = 3000;

const [what = "", ...args] = process.argv.slice(2);
const app = EngineIdSchema.safeParse(what);
if (app.success) {
  process.exitCode = await runAppCommand(app.data, args, {
    write: (text) => process.stdout.write(text),
    writeError: (text) => process.stderr.write(text),
    input: process.stdin,
    browserMs: BROWSER_MS,
  });
  // An input that is still open would keep the process alive.
  process.stdin.destroy();
} else if (what === "commands" && args[0]) {
  const folder = resolve(args[0]);
  writeCommands(folder, { program: fileURLToPath(import.meta.url), stateFolder: stateFolder() });
  console.log(`The scripted apps are in ${folder}.`);
} else if (what === "model") {
  const server = await startModelServer({ port: Number(args[0] ?? 0) });
  console.log(`The scripted model answers at ${server.url}.`);
} else {
  process.stderr.write(USAGE);
  process.exitCode = 2;
}
