import { connectControl } from "./control-client";

// node control.js <socket> <command> [parameters as JSON]
const [path, command, params] = process.argv.slice(2);
if (!path || !command) {
  console.error("Usage: control <socket> <command> [parameters as JSON]");
  process.exit(1);
}
try {
  const control = await connectControl(path);
  const sent = control.send(command as "request-as", params ? JSON.parse(params) : undefined);
  const result = await sent.finally(control.close);
  console.log(typeof result === "string" ? result : JSON.stringify(result, null, 2));
} catch (error) {
  console.error(error instanceof Error ? error.message : String(error));
  process.exitCode = 1;
}
