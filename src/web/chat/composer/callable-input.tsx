import { Suspense } from "react";
import { lazyComponent } from "../../ui/lazy-component";
import { phoneHost } from "../../voice/phone-call/host";
import { ComposerInput, type ComposerProps } from "./input";
import type { CalledChat } from "./phone-call/start";

const PhoneComposer = lazyComponent(async () => (await import("./phone-call/phone-composer")).PhoneComposer);

export interface CallableProps extends ComposerProps {
  /** Whom the person can call where the page is on their phone. */
  readonly called?: CalledChat | undefined;
}

/** The message box, from which a person on their phone can also talk. */
export function CallableInput({ called, ...message }: CallableProps) {
  const host = called && phoneHost();
  if (!host) return <ComposerInput {...message} />;
  return (
    <Suspense fallback={<ComposerInput {...message} />}>
      <PhoneComposer key={called.id} host={host} chat={called} message={message} />
    </Suspense>
  );
}
