import { voicePushes } from "@mivo/shared/bridge/requests/voice";
import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import { appScopeOf } from "@mivo/shared/records/owner-scope";
import { pushTo } from "../app/request-channel";
import { type AudioOptions, startDictation } from "../dictation/start-dictation";
import { admitPhoneCall } from "../phone/admission";
import type { PhoneRuntime } from "../phone/chat";
import { listenForPhoneCalls, type PhoneCallListener } from "../phone/listener";
import { watchPhoneReadiness } from "../phone/readiness";
import { createPhoneSetup } from "../phone/setup";
import { reportMainError } from "../process/errors";
import { registerVoiceIpc } from "../voice/channels";
import { createVoiceEngine } from "../voice/engine";
import { createDesktopVoiceInstaller } from "../voice/installer";
import { spawnVoiceExecutable } from "../voice/process";

/** All that hears and speaks on this computer. */
export function startDesktopAudio(options: AudioOptions) {
  const { host, userData, version } = options;
  const dictation = startDictation(options);
  const installer = createDesktopVoiceInstaller(userData, host.network, version);
  const createSpeech = () =>
    createVoiceEngine({
      paths: installer.paths,
      launch: ({ executable, lexicon }) => spawnVoiceExecutable(executable, lexicon),
    });
  const engine = createSpeech();

  let phoneRuntime: PhoneRuntime | null = null;
  let accountScope: string | null = null;
  const forPhones = { dictation, voice: installer, runtime: () => phoneRuntime };
  const phoneCalls = startOnce(() =>
    listenForPhoneCalls(userData, {
      launch: (executable) => spawnVoiceExecutable(executable),
      setup: createPhoneSetup(forPhones),
      watchReadiness: watchPhoneReadiness(forPhones),
      admit: admitPhoneCall({ ...forPhones, createSpeech }),
    }),
  );

  let stopPushing: (() => void) | null = null;
  const channel = registerVoiceIpc(host.channels, {
    installer,
    engine,
    isAvailable: () => installer.snapshot().available,
    isEnabled: () => stopPushing !== null,
    isQuitting: options.isQuitting,
  });

  const pushStatus = () => {
    for (const { page } of host.windows.all()) pushTo(page, voicePushes.onVoice, installer.snapshot());
  };

  return {
    /** What the Runtime has to know before it can pass phone calls on; undefined where there are none. */
    phoneCallHost: async () => (await phoneCalls.started())?.address,
    bindPhoneRuntime(runtime: Omit<PhoneRuntime, "accountScope">): void {
      phoneRuntime = { ...runtime, accountScope: () => accountScope };
    },
    /** Whether the account that is signed in has voice. */
    enable(on: boolean, account: RecordOwner | null): void {
      accountScope = on && account ? appScopeOf(account) : null;
      if (on === (stopPushing !== null)) return;
      stopPushing?.();
      stopPushing = on ? installer.subscribe(pushStatus) : null;
      if (!on) void channel.revoke();
    },
    /** Ends what is under way. All of it can begin again once Mivo is not quitting any more. */
    async stop(): Promise<void> {
      await Promise.all([dictation.stop(), channel.stop(), installer.stop(), phoneCalls.stop()]);
    },
  };
}

/** A listener that starts when it is first asked for, and again after it could not or was stopped. */
function startOnce(start: () => Promise<PhoneCallListener>) {
  let listener: Promise<PhoneCallListener | undefined> | undefined;
  const tryToStart = () =>
    start().catch((cause) => {
      listener = undefined;
      const error = new Error("Phone call listener could not start", { cause });
      reportMainError(error, { site: "main.voice.phone-listen" });
      return undefined;
    });
  return {
    started() {
      listener ??= tryToStart();
      return listener;
    },
    async stop() {
      const stopped = listener;
      listener = undefined;
      await (await stopped)?.stop();
    },
  };
}
