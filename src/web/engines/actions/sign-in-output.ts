import { CursorLoginUrlSchema } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { DEVICE_CODE } from "./login-follow";

// What the sign-in command of an AI app prints, and what of it a person needs.

/** What the person is asked to do. */
export interface SignInPrompt {
  readonly help: MessageKey;
  /** The page on which they sign in. */
  readonly url?: string;
  /** What to type there. */
  readonly code?: string;
}

/** Scripted apps sign people in on this computer. */
const hosts = (...names: readonly string[]) =>
  `(?:${[...names, "127.0.0.1"].map((name) => name.replaceAll(".", "\\.")).join("|")})`;

const COPILOT_PAGE = new RegExp(`https://${hosts("github.com")}/login/device\\b`);
const CLAUDE_PAGE = new RegExp(`https://${hosts("claude.ai", "claude.com")}/(?:cai/)?oauth/authorize\\?\\S+`);
const GOOGLE_PAGE = new RegExp(`^(https://${hosts("accounts.google.com")}/\\S*)\\r?\\n`, "m");

export function engineSignInPrompt(engine: EngineId, output: string): SignInPrompt {
  switch (engine) {
    case "copilot":
      return {
        help: "engines.signIn.copilotBody",
        ...found("url", COPILOT_PAGE.exec(output)?.[0]),
        ...found("code", DEVICE_CODE.exec(output)?.[0]),
      };
    case "claude":
      return { help: "engines.claude.loginHelp", ...found("url", CLAUDE_PAGE.exec(output)?.[0]) };
    case "cursor":
      return {
        help: "engines.signIn.waitingBrowser",
        ...found("url", CursorLoginUrlSchema.safeParse(output).data),
      };
    default: {
      const url = GOOGLE_PAGE.exec(output)?.[1];
      return { help: antigravityHelp(output, url), ...found("url", url) };
    }
  }
}

const found = <Name extends string>(name: Name, value: string | undefined) =>
  (value === undefined ? {} : { [name]: value }) as { readonly [Key in Name]?: string };

function antigravityHelp(output: string, url: string | undefined): MessageKey {
  if (output.includes("Group nobody not found")) return "engines.antigravity.prerequisite";
  if (url !== undefined) return "engines.antigravity.loginHelp";
  return output.includes("error:") ? "engines.action.failed" : "engines.antigravity.starting";
}

const ADDRESS_REST = /(https?:\/\/[^\s?#]*)[?#]\S*/g;

/** The output as it may stand in a log: without what would let somebody else finish the sign-in. */
export const withoutSignInSecrets = (output: string): string =>
  output
    .trim()
    .replace(ADDRESS_REST, "$1?…")
    .replace(new RegExp(DEVICE_CODE, "g"), "XXXX-XXXX")
    .replace(/\S*#\S*/g, "…");
