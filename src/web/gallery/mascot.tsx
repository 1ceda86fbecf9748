import { createExternalStore } from "@mivo/shared/stores/external-store";
import { MascotIllustration, MascotMark } from "../ui/mascot/pictures";
import { type MascotPose, POSES } from "../ui/mascot/poses";
import { TalkingMascot } from "../ui/mascot/talking-mascot";
import { Section, Specimens } from "./specimens";

const NAMES = Object.keys(POSES) as MascotPose[];

const CALLS = (["idle", "listening", "speaking"] as const).map((state) => ({
  state,
  store: createExternalStore(state),
}));
const voice = () => Math.abs(Math.sin(performance.now() / 150));

export function MascotSpecimens() {
  return (
    <Section title="Mascot">
      <Specimens name="Marks">
        {(["sm", "md", "lg", "xl"] as const).map((size) => (
          <MascotMark key={size} size={size} />
        ))}
      </Specimens>
      <Specimens name="In a call">
        {CALLS.map(({ state, store }) => (
          <TalkingMascot key={state} state={store} playbackLevel={voice} />
        ))}
      </Specimens>
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(var(--spacing-illustration),1fr))] gap-space-20">
        {NAMES.map((pose) => (
          <li key={pose} className="flex flex-col items-center gap-space-8">
            <MascotIllustration pose={pose} size="md" />
            <span className="text-caption text-secondary">{pose}</span>
          </li>
        ))}
      </ul>
    </Section>
  );
}
