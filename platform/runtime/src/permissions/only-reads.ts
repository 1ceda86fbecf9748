import type { Effects } from "./effects";

/** Show files or their names, and nothing else of the computer: no processes, and no environment, which holds secrets. */
const READERS: ReadonlySet<string> = new Set(
  "cat head tail nl wc ls tree du stat file find grep egrep fgrep rg sed cut sort uniq diff cmp cd pwd true".split(
    " ",
  ),
);

/** Whether a command does nothing but read the files that its touches name, all of which are known. */
export function onlyReads({ isOpaque, hosts, commands, touches }: Effects, input: unknown): boolean {
  return (
    !isOpaque &&
    hosts.length === 0 &&
    commands.length > 0 &&
    commands.every(([program]) => READERS.has(program ?? "")) &&
    // What a pattern finds may be links to anywhere.
    touches.every(({ act, path }) => act === "read" && path !== null && !/[*?[\]{}]/.test(path)) &&
    // The value of a variable would be shown as well.
    !/\$[a-z_{(]|`/i.test(JSON.stringify(input))
  );
}
