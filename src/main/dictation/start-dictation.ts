import { join } from "node:path";
import { asMivo, fetchDictationModel, pinnedRequests } from "../files/pinned-download";
import type { DesktopHost, HostProcesses } from "../host";
import { reportMainError } from "../process/errors";
import { hasMicrophoneAccess } from "../window/microphone";
import { notifyPages } from "./channels";
import { createDictation } from "./create-dictation";
import { type Backend, createDictationUtility } from "./utility-engine";

/** Starts the program that has a speech model loaded. */
export function forkDictationWorker(
  processes: HostProcesses,
  resourceFolder: string,
  backend: Backend,
  isVoiceActivity: boolean,
) {
  return processes.startUtility(join(resourceFolder, "dictation/worker"), {
    serviceName: isVoiceActivity ? "Mivo Voice Activity Detection" : "Mivo Dictation",
    env: {
      ...process.env,
      ...(isVoiceActivity && { MIVO_DICTATION_VAD: "1" }),
      ...((isVoiceActivity || backend === "cpu") && { TRANSCRIBE_BACKENDS: "cpu" }),
    },
  });
}

/** What all that hears and speaks on this computer is started with. */
export interface AudioOptions {
  readonly host: DesktopHost;
  readonly platform: NodeJS.Platform;
  readonly userData: string;
  readonly resourceFolder: string;
  readonly version: string;
  /** Nothing new begins meanwhile. */
  readonly isQuitting: () => boolean;
}

export function startDictation(options: AudioOptions) {
  const { host, platform, userData, resourceFolder, version, isQuitting } = options;
  const { processes, channels, windows, preferences } = host;
  const engine = (isVoiceActivity: boolean) =>
    createDictationUtility((backend) =>
      forkDictationWorker(processes, resourceFolder, backend, isVoiceActivity),
    );
  const request = pinnedRequests(host.network);
  return createDictation({
    userData,
    isQuitting,
    channels,
    transcription: engine(false),
    voiceActivity: engine(true),
    permission: () => hasMicrophoneAccess(platform, preferences),
    fetch: (address, options) => fetchDictationModel(request, address, asMivo(options, version)),
    notify: notifyPages(windows),
    report: (error) => reportMainError(error, { site: "main.dictation" }),
  });
}
