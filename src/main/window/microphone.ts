import type { HostPreferences } from "../host";

/** Whether the system lets Mivo listen. On macOS the first question shows the system's own prompt. */
export async function hasMicrophoneAccess(
  platform: NodeJS.Platform,
  preferences: Pick<HostPreferences, "mediaAccess" | "askForMediaAccess">,
): Promise<boolean> {
  if (platform !== "darwin" && platform !== "win32") return true;
  const access = preferences.mediaAccess("microphone");
  if (access === "denied" || access === "restricted") return false;
  return platform === "darwin" && access === "not-determined"
    ? preferences.askForMediaAccess("microphone")
    : true;
}
