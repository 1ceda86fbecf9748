import type { RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { allowYolo } from "../../runtime/folders";
import { waitForHarnessRetry } from "../../stores/harnesses";

interface ModeBody {
  readonly mode?: SessionMode | undefined;
}
type Run<Body, Data> = (body: Body) => Promise<RuntimeCallResult<Data>>;

const isModeRefusal = ({ code }: RuntimeErrorData, { mode }: ModeBody): boolean =>
  code === "yolo_not_allowed" || (code === "no_harness_available" && mode === "yolo");

/** Runs a call a second time in the mode that asks first, where its own mode is not allowed. */
export async function runWithModeRecovery<Body extends ModeBody, Data>(
  run: Run<Body, Data>,
  body: Body,
): Promise<RuntimeCallResult<Data>> {
  const result = await run(body);
  if (result.ok || !isModeRefusal(result.error, body)) return result;
  await waitForHarnessRetry();
  const retried = await run({ ...body, mode: "auto" });
  // The computer's rules may have changed since the Runtime read them.
  await allowYolo();
  return retried;
}
