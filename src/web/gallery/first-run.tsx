import type { MacPermissionsStatus } from "@mivo/shared/bridge/computer-use";
import { OpeningChat } from "../first-run/finish";
import { StepList } from "../first-run/frame";
import { MacPermissions, type MacPermissionsSetup } from "../first-run/mac-permissions";
import { listedSteps } from "../first-run/steps";
import { Section, Specimens } from "./specimens";

const nothing = () => {};

const STATUS: MacPermissionsStatus = {
  notifications: "granted",
  microphone: "denied",
  computer: { accessibility: false, screenRecording: false, restart: false },
};

const AT_REST: MacPermissionsSetup = {
  status: undefined,
  busy: null,
  failure: null,
  restartNeeded: false,
  hasAttempted: () => false,
  request: nothing,
  goOn: nothing,
  restart: nothing,
};

const SETUPS: readonly Partial<MacPermissionsSetup>[] = [
  {},
  { status: STATUS, hasAttempted: (permission) => permission === "accessibility", busy: "screenRecording" },
  { status: STATUS, restartNeeded: true, failure: "firstRun.permissions.actionFailed" },
];

export function FirstRunSpecimens() {
  return (
    <Section title="First-run">
      <Specimens name="steps">
        <StepList steps={listedSteps("aiApps", false)} />
        <StepList steps={listedSteps("permissions", true)} />
      </Specimens>
      {SETUPS.map((setup, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the states never change places.
        <div key={index} className="w-setup max-w-full">
          <MacPermissions setup={{ ...AT_REST, ...setup }} />
        </div>
      ))}
      {[null, false as const, { engines: ["claude"], resetsAt: null }].map((failure) => (
        <div key={JSON.stringify(failure)} className="w-setup max-w-full">
          <OpeningChat failure={failure} onRetry={nothing} />
        </div>
      ))}
    </Section>
  );
}
