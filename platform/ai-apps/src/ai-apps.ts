/*
 * Runs one job per start, chosen by the first argument: playing an app, writing commands, or
 * serving installs or a model. App ids are tried first, and the commands that writeCommands writes
 * come back in through that branch with the app's id in front. Whatever matches no branch, also
 * "commands" without a folder, gets the usage text on stderr and exit code 2.
 */
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import { runAppCommand } from "./app-command";
import { writeCommands } from "./commands";
import { stateFolder } from "./condition";

const USAGE = `Scripted AI apps.
  ai-apps commands <folder> [<app>…]  writes a command for each app into the folder, to stand first on PATH
  ai-apps install-server [<folder>]   serves what installs the apps, into the folder or the person's own
  ai-apps model-server [<port>]       serves a scripted model that speaks like OpenAI's, for a real AI app
  ai-apps <app> <arguments>           runs an app: ${EngineIdSchema.options.join(", ")}
`;

const BROWSER_MS = 3000;

const [what = "", ...args] = process.argv.slice(2);
const app = EngineIdSchema.safeParse(what);
const places = { program: fileURLToPath(import.meta.url), stateFolder: stateFolder() };

if (app.success) {
  // Setting exitCode instead of calling process.exit lets output that is still being written get
  // out before the process ends.
  process.exitCode = await runAppCommand(
    app.data,
    args,
    {
      write: (text) => process.stdout.write(text),
      writeError: (text) => process.stderr.write(text),
      input: process.stdin,
      browserMs: BROWSER_MS,
    },
    places.stateFolder,
  );
  // An input that is still open would keep the process alive.
  process.stdin.destroy();
} else if (what === "commands" && args[0]) {
  const [folder, ...names] = args;
  // An unknown name throws here, before a file is written. Without names apps stays undefined,
  // which makes writeCommands take every engine id; an empty list would make it write none.
  const apps = names.length > 0 ? names.map((name) => EngineIdSchema.parse(name)) : undefined;
  writeCommands(resolve(folder), { ...places, apps });
  console.log(`Wrote ${apps?.join(", ") ?? "the scripted apps"} to ${resolve(folder)}.`);
} else if (what === "install-server") {
  const { startInstallServer } = await import("./install-server");
  const { close: _, ...served } = await startInstallServer({
    ...places,
    folder: args[0] && resolve(args[0]),
  });
  // A run of Mivo from the sources takes this line as MIVO_DEV_ENGINES.
  console.log(JSON.stringify(served));
} else if (what === "model-server") {
  const { startModelServer } = await import("./model-server");
  // Without an argument the port is 0, and the address printed is the one the server reports.
  const { url } = await startModelServer({ port: Number(args[0] ?? 0) });
  console.log(`The scripted model answers at ${url}.`);
} else {
  process.stderr.write(USAGE);
  process.exitCode = 2;
}
