import type { RuntimeCaller } from "@mivo/shared/runtime/call";
import { isOfflineError, toRuntimeError } from "@mivo/shared/runtime/call-failure";
import {
  failedHttpAnswer,
  isRuntimeUnavailableHttp,
  isTimeoutError,
  protocolError,
} from "@mivo/shared/runtime/connection-errors";
import type { RuntimeErrorCode } from "@mivo/shared/runtime/error-codes";
import { causeChain } from "@mivo/shared/values/cause-chain";

const REPLY_FAILED = "Question reply failed";

/** Sends answers that may be secret: what comes back of a failure is its code alone. */
export const questionReplyCaller = (caller: RuntimeCaller): RuntimeCaller => ({
  ...caller,
  async callTool(request, options) {
    try {
      const result = await caller.callTool(request, options);
      if (result.isError) return result;
      return { structuredContent: isEmptyObject(result.structuredContent) ? {} : null };
    } catch (failure) {
      throw protocolError(REPLY_FAILED, {
        code: replyFailureCode(failure),
        message: REPLY_FAILED,
      });
    }
  },
});

const isEmptyObject = (value: unknown): boolean =>
  typeof value === "object" && value !== null && !Array.isArray(value) && Object.keys(value).length === 0;

/** Where the answers may have arrived, the failure is not one of the connection. */
function replyFailureCode(failure: unknown): RuntimeErrorCode {
  if (isOfflineError(failure)) return toRuntimeError(failure).code;
  const brokeOff = causeChain(failure).some(
    (member) => (member instanceof TypeError && member.cause !== undefined) || isTimeoutError(member),
  );
  const isServerFault = (failedHttpAnswer(failure)?.status ?? 0) >= 500 && !isRuntimeUnavailableHttp(failure);
  return brokeOff || isServerFault ? "internal_error" : toRuntimeError(failure).code;
}
