import { existsSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";

/** npm in the Node.js that runs Mivo: there may be no other, and Windows starts the usual command only through a shell. */
export function npm(
  { PATH = "" }: Readonly<Record<string, string | undefined>>,
  args: readonly string[],
  tool: "npm" | "npx" = "npm",
): readonly [command: string, args: readonly string[]] {
  const folders = [dirname(process.execPath), ...PATH.split(delimiter)];
  const script = folders
    .flatMap((folder) => [join(folder, "..", "lib"), folder])
    .map((folder) => join(folder, "node_modules", "npm", "bin", `${tool}-cli.js`))
    .find((path) => existsSync(path));
  return script === undefined ? [tool, args] : [process.execPath, [script, ...args]];
}
