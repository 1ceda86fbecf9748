import { callerOver, type RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { isOfflineError, toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import {
  failedHttpAnswer,
  isRuntimeUnavailableHttp,
  isTimeoutError,
  protocolError,
} from "@mivo/shared/runtime/calling/connection-errors";
import type { RuntimeErrorCode } from "@mivo/shared/runtime/protocol/error-codes";
import { type QuestionAnswers, QuestionReplySchema } from "@mivo/shared/runtime/protocol/questions";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { causeChain } from "@mivo/shared/values/cause-chain";
import { currentRuntime } from "../../stores/current-runtime";
import { applySessionStatus } from "../../stores/sessions";
import { sessionStatus } from "../../sync/session-readers";

const REPLY_FAILED = "Question reply failed";

/** Sends answers that may be secret: what comes back of a failure is its code alone. */
const questionReplyCaller = ({ connection }: RuntimeCaller): RuntimeCaller =>
  callerOver({
    ...connection,
    async callTool(request, options) {
      try {
        const result = await connection.callTool(request, options);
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

/** Sends the answers to a coworker's questions; gives the code of the refusal, or null. */
export async function sendQuestionReply(
  sessionId: string,
  requestId: string,
  answers: QuestionAnswers,
): Promise<string | null> {
  const runtime = currentRuntime();
  if (!runtime) return "runtime_unreachable";
  const question_reply = QuestionReplySchema.parse({ request_id: requestId, answers });
  const reply = await questionReplyCaller(runtime).call(sessionTools.send, {
    session_id: sessionId,
    question_reply,
  });
  // The card closes without waiting for the event.
  const status = await sessionStatus(runtime, sessionId);
  if (status.ok) applySessionStatus(status.data);
  return reply.ok ? null : reply.error.code;
}
