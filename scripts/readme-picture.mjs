// `node scripts/readme-picture.mjs`: takes the picture that the README begins with anew, in the running application.
import { join } from "node:path";
import { runnerImport } from "vite";
import { root, setUp } from "./setup.mjs";

await setUp();

const { module } = await runnerImport(join(root, "e2e/readme-picture.ts"), { root, configFile: false });
await module.takeReadmePicture(join(root, "resources/mivo.png"));
process.exit(0);
