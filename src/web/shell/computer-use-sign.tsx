import { Suspense } from "react";
import { useStore } from "../hooks/use-store";
import { computerUserStore } from "../stores/computer-user";
import { lazyComponent } from "../ui/lazy-component";

const ComputerInUse = lazyComponent(async () => (await import("./computer-in-use")).ComputerInUse);

/** Stands on every screen while a coworker uses the computer. */
export function ComputerUseSign() {
  const session = useStore(computerUserStore);
  return (
    session && (
      <Suspense>
        <ComputerInUse key={session} session={session} />
      </Suspense>
    )
  );
}
