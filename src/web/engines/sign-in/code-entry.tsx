import {
  ANTIGRAVITY_SIGN_IN_CALLBACK,
  antigravitySignInReply,
} from "@mivo/shared/engines/antigravity-sign-in";
import { EngineLoginCodeSchema } from "@mivo/shared/engines/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import { sha256 } from "@mivo/shared/values/sha256";
import { type ClipboardEvent, type FormEvent, type ReactNode, useRef, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { Field } from "../../ui/field";
import { claimReplyReport, geminiCodeHashesOf } from "../actions/login-follow";
import { sendToEngineLogin } from "../actions/requests";
import { AI_APP_CATALOG } from "../apps/names";

/** Tells codes apart without keeping them. The page's address and the code that stands in it count as the same. */
export function signInCodeDigest(reply: string): Promise<string> {
  const isAddress = reply.startsWith(`${ANTIGRAVITY_SIGN_IN_CALLBACK}?`);
  const code = isAddress ? new URL(reply).searchParams.getAll("code").join("") : reply;
  return sha256(code.trim());
}

interface CodeEntryProps {
  /** Names a sign-in of Gemini; without it, the code is for Claude. */
  readonly operationId?: string | undefined;
  /** The other buttons, which stand before Continue. */
  readonly children: ReactNode;
}

/** Takes the code that a sign-in page shows, and hands it to the AI app. */
export function EngineCodeEntry({ operationId, children }: CodeEntryProps) {
  const { text } = useI18n();
  const [code, setCode] = useState("");
  const [problem, setProblem] = useState<"failed" | "used" | null>(null);
  const [isSending, setIsSending] = useState(false);
  const edits = useRef(0);
  const engine = AI_APP_CATALOG[operationId === undefined ? "claude" : "antigravity"].name;
  const message = EngineLoginCodeSchema.safeParse(
    operationId === undefined ? { code } : { id: "antigravity", operation_id: operationId, code },
  ).data;

  function change(next: string) {
    edits.current += 1;
    setCode(next);
    setProblem(null);
  }

  /** Gemini's page may give its whole address in place of the code. */
  async function paste(event: ClipboardEvent<HTMLInputElement>) {
    if (operationId === undefined) return;
    event.preventDefault();
    const reply = antigravitySignInReply(event.clipboardData.getData("text"));
    change("");
    const edit = edits.current;
    if (reply === null) return setProblem("failed");
    const isUsed = await wasUsed(operationId, reply);
    if (edit !== edits.current) return;
    if (isUsed === false) setCode(reply);
    else setProblem(isUsed ? "used" : "failed");
  }

  async function submit() {
    if (!message || isSending) return;
    change("");
    setIsSending(true);
    const outcome = await (operationId === undefined
      ? handOver(message)
      : handOverOnce(operationId, message.code, () => handOver(message, claimReplyReport(operationId))));
    // Once the app has the code, it closes this dialog itself.
    if (outcome === "sent") return;
    setProblem(outcome);
    setIsSending(false);
  }

  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    void submit();
  };
  const problems = {
    failed: () => text("engines.action.failed", { engine }),
    used: () => text("engines.signIn.codeFromEarlierLink"),
  };
  return (
    <form onSubmit={onSubmit} className="flex flex-col gap-space-16">
      <Field
        kind="input"
        label={text("engines.claude.code")}
        value={code}
        autoComplete="off"
        private
        disabled={isSending}
        error={problem && problems[problem]()}
        errorRole="alert"
        onPaste={(event) => void paste(event)}
        onChange={change}
      />
      <div className="flex flex-wrap justify-end gap-space-8">
        {children}
        <Button
          variant="primary"
          track="common.continue"
          disabled={!message}
          busy={isSending}
          onClick={() => void submit()}
        >
          {text("common.continue")}
        </Button>
      </div>
    </form>
  );
}

/** Whether the code was handed over in this sign-in or an earlier try of it; null where that can't be told. */
async function wasUsed(operationId: string, reply: string): Promise<boolean | null> {
  try {
    const digest = await signInCodeDigest(reply);
    return geminiCodeHashesOf(operationId)?.has(digest) ?? false;
  } catch (error) {
    reportHandledError(error, { site: "engines.login-code" });
    return null;
  }
}

type HandOver = "sent" | "failed" | "used";

async function handOverOnce(
  operationId: string,
  reply: string,
  send: () => Promise<HandOver>,
): Promise<HandOver> {
  const digest = await signInCodeDigest(reply);
  const used = geminiCodeHashesOf(operationId);
  // The sign-in has ended meanwhile, and its dialog with it.
  if (!used) return "sent";
  if (used.has(digest)) return "used";
  used.add(digest);
  return send();
}

async function handOver(
  message: Parameters<typeof sendToEngineLogin>[0],
  mayReport: () => boolean = () => true,
): Promise<HandOver> {
  try {
    const result = await sendToEngineLogin(message);
    return result.ok && result.code === 0 ? "sent" : "failed";
  } catch (error) {
    if (mayReport()) reportHandledError(error, { site: "engines.login-code" });
    return "failed";
  }
}
