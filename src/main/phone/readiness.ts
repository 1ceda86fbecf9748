import type { PhoneCallReadiness } from "@mivo/shared/phone/protocol";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { createCoalescedRun } from "@mivo/shared/values/serial-queue";
import type { Dictation } from "../dictation/create-dictation";
import { reportMainError, reportTo } from "../process/errors";
import type { VoiceInstaller } from "../voice/installer";
import type { PhoneCallHandlers } from "./listener";

interface ReadinessOptions {
  readonly dictation: Pick<Dictation, "phoneReady" | "watchPhoneReady">;
  readonly voice: Pick<VoiceInstaller, "status" | "subscribe">;
}

/** Tells once at the start whether calls can be taken, and then whenever that changes. */
export function watchPhoneReadiness({
  dictation,
  voice,
}: ReadinessOptions): PhoneCallHandlers["watchReadiness"] {
  return (push, signal) => {
    let told: PhoneCallReadiness | null = null;
    const check = createCoalescedRun(async () => {
      const { available, installed } = await voice.status().catch((cause) => {
        const error = new Error("Phone voice readiness check failed", { cause });
        reportMainError(error, { site: "main.voice.phone-readiness" });
        return { available: false, installed: [] };
      });
      const dictation_ready = available && dictation.phoneReady();
      const voice_ready = installed.length > 0;
      if (signal.aborted) return;
      if (told?.dictation_ready === dictation_ready && told.voice_ready === voice_ready) return;
      told = { desktop_running: true, dictation_ready, voice_ready };
      push(told);
    }, reportTo("main.voice.phone-readiness"));
    const stops = [voice.subscribe(check), dictation.watchPhoneReady(check)];
    signal.addEventListener("abort", joinStops(stops));
    void check();
  };
}
