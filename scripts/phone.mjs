// `node scripts/phone.mjs "good morning"`: plays a phone from which somebody says this to their coworker, while Mivo is
// open. A path of a .wav file is played instead, `--dictate` speaks into the message, `--chat` names another chat than
// the newest one.
import { join } from "node:path";
import { runnerImport } from "vite";
import { root } from "./setup.mjs";

const { module } = await runnerImport(join(root, "e2e/phone-command.ts"), {
  root,
  configFile: false,
  logLevel: "error",
});
try {
  await module.runPhone(root, process.argv.slice(2));
  process.exit(0);
} catch (error) {
  console.error(error.message);
  process.exit(1);
}
