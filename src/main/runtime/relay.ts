import { relayPushes, relayRequests } from "@mivo/shared/bridge/requests/relay";
import {
  type RelayLoginReply,
  type RelayReplacement,
  RelayStateSchema,
  type RelayStatusReply,
  type RelayVerification,
  type RuntimePresence,
  RuntimePresenceSchema,
} from "@mivo/shared/relay/presence";
import { z } from "zod";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostWindow } from "../host";
import { reportMainError } from "../process/errors";
import type { LineRunner } from "../process/line-runner";
import { type ProcessRunner, reportRunFailure } from "../process/runner";

// Whether this computer's Runtime can be reached from elsewhere. The Runtime's tool signs it in at the relay; here
// the person is shown what to confirm.

type OpenExternal = (url: string) => Promise<void>;
type AnswerReplacement = (replace: boolean) => void;
type PushVerification = (body: RelayVerification) => void;
/** Asks whether this computer takes the relay over from another one. */
type AskReplacement = (runtime: RuntimePresence, answer: AnswerReplacement) => void;

interface RelayCommands {
  status(): Promise<RelayStatusReply>;
  login(push: PushVerification, ask?: AskReplacement): Promise<RelayLoginReply>;
  logout(): Promise<RelayStatusReply>;
}

export const relayCommands = (
  command: string,
  run: ProcessRunner,
  runLines: LineRunner,
  openExternal: OpenExternal,
): RelayCommands => ({
  status: () => readRelayStatus(command, run),
  login: (push, ask) => loginRelay(command, runLines, openExternal, push, ask),
  async logout() {
    const result = await run(command, ["relay", "logout"]);
    const isDone = result.status === "exited" && result.code === 0;
    return isDone ? readRelayStatus(command, run) : { ok: false };
  },
});

const StatusOutputSchema = z.object({ state: RelayStateSchema });

export async function readRelayStatus(command: string, run: ProcessRunner): Promise<RelayStatusReply> {
  const result = await run(command, ["relay", "status", "--json"]);
  if (result.status !== "exited" || result.code !== 0) return { ok: false };
  try {
    return { ok: true, state: StatusOutputSchema.parse(JSON.parse(result.stdout)).state };
  } catch (error) {
    reportMainError(error, { site: "main.relay.status" });
    return { ok: false };
  }
}

const LoginLineSchema = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("verification"),
    verification_uri: z.string(),
    /** The same with the code in it. */
    verification_uri_complete: z.string().nullable(),
    user_code: z.string().min(1),
  }),
  z.object({ type: z.literal("replacement"), runtime: RuntimePresenceSchema }),
  z.object({ type: z.literal("kept"), runtime: RuntimePresenceSchema }),
  z.object({ type: z.literal("result"), state: RelayStateSchema }),
  z.object({ type: z.literal("error"), code: z.enum(["access_denied", "expired_token", "failed"]) }),
]);
type LoginLine = z.infer<typeof LoginLineSchema>;
type LoginLineOf<Type extends LoginLine["type"]> = Extract<LoginLine, { readonly type: Type }>;

/** Other lines are for people and mean nothing here. */
function readLoginLine(line: string): LoginLine | undefined {
  try {
    return LoginLineSchema.safeParse(JSON.parse(line)).data;
  } catch {
    return undefined;
  }
}

const LOGIN_ERRORS = { access_denied: "denied", expired_token: "expired", failed: "failed" } as const;

export async function loginRelay(
  command: string,
  runLines: LineRunner,
  openExternal: OpenExternal,
  push: PushVerification,
  ask: AskReplacement = (_, answer) => answer(false),
): Promise<RelayLoginReply> {
  const site = "main.relay.login";
  let kept: LoginLineOf<"kept"> | undefined;
  let done: LoginLineOf<"result"> | undefined;
  let failed: LoginLineOf<"error"> | undefined;

  const args = ["relay", "login", "--json", "--confirm-replacement"];
  const result = await runLines(command, args, (text, reply) => {
    const line = readLoginLine(text);
    switch (line?.type) {
      case "verification":
        void openVerificationPage(line.verification_uri_complete ?? line.verification_uri, openExternal);
        push({ userCode: line.user_code });
        break;
      case "replacement":
        ask(line.runtime, (replace) => reply?.(`${JSON.stringify({ replace })}\n`));
        break;
      case "kept":
        kept = line;
        break;
      case "result":
        done = line;
        break;
      case "error":
        failed = line;
    }
  });

  if (result.status === "exited" && result.code === 0) {
    if (kept) return { ok: true, state: "logged_out", kept: kept.runtime };
    if (done) return { ok: true, state: done.state };
  }
  const error = result.status === "exited" && failed ? LOGIN_ERRORS[failed.code] : "failed";
  if (error === "failed") reportRunFailure(result, site);
  return { ok: false, error };
}

async function openVerificationPage(url: string, openExternal: OpenExternal): Promise<void> {
  if (!URL.canParse(url) || !["http:", "https:"].includes(new URL(url).protocol)) return;
  try {
    await openExternal(url);
  } catch (error) {
    reportMainError(error, { site: "main.relay.open" });
  }
}

export function registerRelayIpc(
  channels: HostChannels,
  commands: RelayCommands,
  windows: () => readonly HostWindow[],
): void {
  const pushToAll = (body: RelayVerification | RelayReplacement) => {
    for (const { page } of windows()) pushTo(page, relayPushes.onRelayVerification, body);
  };
  let login: Promise<RelayLoginReply> | undefined;
  /** What the login that is under way waits for. */
  let told: RelayVerification | RelayReplacement | undefined;
  let waitingAnswer: AnswerReplacement | undefined;

  const tell = (body: RelayVerification | RelayReplacement) => {
    told = body;
    pushToAll(body);
  };
  const startLogin = () =>
    commands
      .login(tell, (runtime, answer) => {
        waitingAnswer = answer;
        tell({ type: "replacement", runtime });
      })
      .finally(() => {
        login = undefined;
        told = undefined;
        waitingAnswer = undefined;
      });

  registerChannel(channels, relayRequests.relayStatus, { handle: () => commands.status() });
  registerChannel(channels, relayRequests.relayLogout, { handle: () => commands.logout() });
  registerChannel(channels, relayRequests.relayLogin, {
    refuse: (): RelayLoginReply => ({ ok: false, error: "failed" }),
    handle(reply): RelayLoginReply | Promise<RelayLoginReply> {
      if (!reply) {
        // Whoever joins a login may have missed what it asks.
        if (login && told) pushToAll(told);
        login ??= startLogin();
        return login;
      }
      const answer = waitingAnswer;
      if (!answer) return { ok: false, error: "failed" };
      waitingAnswer = undefined;
      told = undefined;
      answer(reply.replace);
      return { ok: true, state: "connecting" };
    },
  });
}
