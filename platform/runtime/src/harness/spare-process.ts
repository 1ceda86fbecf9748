import { structurallyEqual } from "@mivo/shared/values/equality";
import type { AppLaunch, AppProcess } from "./app-process";

/** The process of an AI app that gets ready before its session begins. There is one at most. */
export type SpareProcess = ReturnType<typeof createSpareProcess>;

interface Spare {
  readonly launch: AppLaunch;
  readonly process: Promise<AppProcess>;
}

export function createSpareProcess() {
  let spare: Spare | null = null;
  /** The owner of the latest start: it needs no other process. */
  let served = "";

  function end(): void {
    spare?.process.then(({ child }) => child.kill()).catch(() => {});
    spare = null;
  }

  return {
    /** Keeps the process until the signal, in place of any other. */
    keep(launch: AppLaunch, start: () => Promise<AppProcess>, signal: AbortSignal): void {
      if (signal.aborted || launch.owner === served) return;
      end();
      const kept: Spare = { launch, process: start() };
      spare = kept;
      const endKept = () => {
        if (spare === kept) end();
      };
      signal.addEventListener("abort", endKept, { once: true });
      kept.process.then(({ child }) => child.ended).then(endKept, endKept);
    },
    /** Gives the process to the session that it is for, unless that would be started otherwise by now. */
    async take(launch: AppLaunch): Promise<AppProcess | null> {
      served = launch.owner;
      if (spare?.launch.owner !== served) return null;
      if (!structurallyEqual(spare.launch, launch)) {
        end();
        return null;
      }
      const { process } = spare;
      spare = null;
      return process.catch(() => null);
    },
    end,
  };
}
