import { CONNECTOR_RETURN_SCHEME_ARGUMENT } from "@mivo/shared/bridge/channels";
import type { WindowOptions } from "../host";
import type { AppIdentity } from "./identity";
import { MIN_WINDOW_WIDTH } from "./placement";

/** Seen until the page has painted. */
const DARK_BACKGROUND = "#0f0f0f";
const LIGHT_BACKGROUND = "#ffffff";

/** The main window. On macOS the system's buttons lie over the page; elsewhere the page draws all of it. */
export function windowOptions(
  bridgeScript: string,
  platform: NodeJS.Platform,
  prefersDark: boolean,
  identity: AppIdentity,
): WindowOptions {
  const scheme = identity.registersReturnScheme ? identity.returnScheme : "";
  return {
    title: identity.title,
    minWidth: MIN_WINDOW_WIDTH,
    backgroundColor: prefersDark ? DARK_BACKGROUND : LIGHT_BACKGROUND,
    bridgeScript,
    pageArguments: [CONNECTOR_RETURN_SCHEME_ARGUMENT + scheme],
    ...(platform === "darwin"
      ? { frame: "hidden-title", buttonPosition: { x: 20, y: 20 } }
      : { frame: "none", icon: identity.iconFile(platform) }),
  };
}
