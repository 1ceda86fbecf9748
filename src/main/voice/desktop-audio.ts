import { voicePushes } from "@mivo/shared/bridge/requests/voice";
import { pushTo } from "../app/request-channel";
import { startDictation } from "../dictation/start-dictation";
import type { DesktopHost } from "../host";
import { registerVoiceIpc } from "./channels";
import { createVoiceEngine } from "./engine";
import { createDesktopVoiceInstaller } from "./installer";
import { spawnVoiceExecutable } from "./process";

interface DesktopAudioOptions {
  readonly host: DesktopHost;
  readonly platform: NodeJS.Platform;
  readonly userData: string;
  readonly resourceFolder: string;
  readonly version: string;
}

export type DesktopAudio = ReturnType<typeof startDesktopAudio>;

/** All that hears and speaks on this computer. */
export function startDesktopAudio(options: DesktopAudioOptions) {
  const { host, userData, version } = options;
  const dictation = startDictation(options);
  const installer = createDesktopVoiceInstaller(userData, host.network, version);
  const engine = createVoiceEngine({
    paths: installer.paths,
    launch: ({ executable, lexicon }) => spawnVoiceExecutable(executable, lexicon),
  });
  let stopPushing: (() => void) | null = null;
  const channel = registerVoiceIpc(host.channels, {
    ...{ installer, engine },
    isAvailable: () => installer.snapshot().available,
    isEnabled: () => stopPushing !== null,
  });

  const pushStatus = () => {
    for (const { page } of host.windows.all()) pushTo(page, voicePushes.onVoice, installer.snapshot());
  };

  return {
    /** Whether the account that is signed in has voice. */
    enable(on: boolean): void {
      if (on === (stopPushing !== null)) return;
      stopPushing?.();
      stopPushing = on ? installer.subscribe(pushStatus) : null;
      if (!on) void channel.revoke();
    },
    async stop(): Promise<void> {
      stopPushing?.();
      stopPushing = null;
      await Promise.all([dictation.stop(), channel.quit(), installer.stop()]);
    },
  };
}
