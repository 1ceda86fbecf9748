import { readFileSync } from "node:fs";
import type { ShownDialog } from "../desktop/dialog-messages";
import type { ShownTextMenu } from "./bridge-messages";

const read = (name: string) => readFileSync(new URL(`./page/${name}.js`, import.meta.url), "utf8");

export function dialogScript(dialog: ShownDialog): string {
  return `{ const dialog = ${JSON.stringify(dialog)};\n${read("dialog")} }`;
}

export function textMenuScript(menu: ShownTextMenu): string {
  return `{ const menu = ${JSON.stringify(menu)};\n${read("text-menu")} }`;
}

export function pageWorldScript(): string {
  return read("page-world");
}

export function frameScript(): string {
  return read("frame");
}

/** Put together as source text, so that no page's policy about evaluated code stands in its way. */
export function bridgeWorldScript(
  bridgeScript: string,
  pageArguments: readonly string[],
  hasTitleBar: boolean,
  hosts: readonly string[],
): string {
  return `{
const setup = {
  argv: ${JSON.stringify([process.execPath, ...pageArguments])},
  platform: ${JSON.stringify(process.platform)},
  hasTitleBar: ${hasTitleBar},
  hosts: ${JSON.stringify(hosts)},
  run(exports, module) {
${readFileSync(bridgeScript, "utf8")}
  },
};
${read("isolated-world")}
}`;
}
