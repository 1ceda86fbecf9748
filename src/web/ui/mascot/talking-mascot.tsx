/*
 * Shows the mascot of a running call as one image whose source changes. It waits until the frames
 * are decoded, then lets the scheduler choose the frame.
 */
import { Suspense, use, useEffect, useState } from "react";
import { FRAME_ADDRESSES } from "./frame-pictures";
import {
  type MascotFrame,
  mascotFrame,
  pageStillness,
  preloadMascotFrames,
  scheduleMascotFrames,
} from "./frames";

interface TalkingMascotProps {
  /** How the call stands. */
  readonly state: Parameters<typeof scheduleMascotFrames>[0];
  /** How loud the coworker's voice is, from 0 to 1. */
  readonly playbackLevel: () => number;
}

/** Peeks over the call's controls and follows the conversation. */
export function TalkingMascot(props: TalkingMascotProps) {
  // While the frames load, a still page already gets the base picture, and any other page gets
  // nothing.
  return (
    <Suspense fallback={pageStillness.getSnapshot() && <Frame frame="base" />}>
      <MovingMascot {...props} />
    </Suspense>
  );
}

function MovingMascot({ state, playbackLevel }: TalkingMascotProps) {
  // The promise is the same on every render; a new one each time would suspend again and again.
  const canMove = use(preloadMascotFrames());
  const [frame, setFrame] = useState<MascotFrame>(() =>
    mascotFrame(state.getSnapshot(), "closed", false, !canMove || pageStillness.getSnapshot()),
  );
  // The scheduler's stop function serves as the cleanup. If decoding failed nothing is scheduled,
  // and the base frame stays.
  useEffect(() => {
    if (canMove) return scheduleMascotFrames(state, playbackLevel, setFrame);
  }, [canMove, state, playbackLevel]);
  return <Frame frame={frame} />;
}

function Frame({ frame }: { readonly frame: MascotFrame }) {
  return <img src={FRAME_ADDRESSES[frame]} alt="" draggable={false} className="size-illustration-peek" />;
}
