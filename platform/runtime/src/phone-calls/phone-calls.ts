import { randomUUID } from "node:crypto";
import type { ServerResponse } from "node:http";
import {
  type IceServers,
  type PhoneCallPhoneMessage,
  PhoneCallReadinessLineSchema,
  type PhoneCallRequest,
  PhoneCallSetupReplySchema,
  PhoneCallSocketReplySchema,
} from "@mivo/shared/phone/protocol";
import { type PhoneCallPlace, RelayedPhoneRequestSchema } from "@mivo/shared/phone/relayed";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { readInstallId } from "../runtime/own-files";
import { askDesktop, type DesktopLine, openDesktopLine } from "./desktop-line";

const LONGEST_CALL_MS = 60 * 60 * 1000;
/** A connection over which nothing comes is given up on its way. */
const KEEPALIVE_MS = 20_000;

type StartRequest = Extract<PhoneCallRequest, { readonly type: "start" }>;

/** Passes calls between a phone and the application, which talks. */
export function createPhoneCalls(directory: string, desktop: PrivateEndpointAddress | null) {
  const runtime_id = readInstallId(directory);
  const instance_id = `hin_${randomUUID()}`;
  const calls = new Map<string, DesktopLine>();

  function reply(response: ServerResponse, status: number, body?: object): void {
    response.writeHead(status, body && { "content-type": "application/json" });
    response.end(body && JSON.stringify(body));
  }

  async function describe(): Promise<PhoneCallPlace> {
    const answer = desktop && (await askDesktop(desktop, { type: "phone_call_watch" }));
    const { phone_call = null } = PhoneCallReadinessLineSchema.safeParse(answer).data ?? {};
    return { runtime_id, instance_id, phone_call };
  }

  /** Answers for as long as the call lasts. */
  function start({ chat_id, mode, reply_locale }: StartRequest, way: IceServers, response: ServerResponse) {
    if (!desktop) return reply(response, 503);
    const call_id = randomUUID();
    const expires_at = Math.min(Date.now() + LONGEST_CALL_MS, way.credential_expires_at);
    const tell = (message: PhoneCallPhoneMessage) => response.write(`${JSON.stringify(message)}\n`);
    response.writeHead(200, { "content-type": "application/x-ndjson" });
    tell({ type: "started", call_id, expires_at, ...way });

    let hasEnded = false;
    const end = () => {
      if (!hasEnded) tell({ type: "end" });
      response.end();
    };
    const line = openDesktopLine(
      desktop,
      { type: "phone_call_open", call_id, chat_id, mode, reply_locale, expires_at, ...way },
      (message) => {
        const { data } = PhoneCallSocketReplySchema.safeParse(message);
        if (!data || data.type === "ready" || data.type === "ack") return;
        hasEnded ||= data.type === "end";
        tell(data);
      },
      end,
    );
    calls.set(call_id, line);
    const keepalive = setInterval(tell, KEEPALIVE_MS, { type: "keepalive" });
    response.on("close", () => {
      clearInterval(keepalive);
      calls.delete(call_id);
      line.close();
    });
  }

  return {
    /** Answers a phone; without a request it is told whom it would call. */
    async handle(asked: unknown, response: ServerResponse): Promise<void> {
      if (asked === undefined) return reply(response, 200, await describe());
      const { data } = RelayedPhoneRequestSchema.safeParse(asked);
      if (!data) return reply(response, 400);
      const { request, way } = data;
      if (request.type === "signal") {
        const line = calls.get(request.call_id);
        line?.send(request.signal);
        return reply(response, line ? 204 : 404);
      }
      // Meant for another computer, or for this one before it started anew.
      if (request.runtime_id !== runtime_id || request.instance_id !== instance_id)
        return reply(response, 409);
      if (request.type === "start") return way ? start(request, way, response) : reply(response, 400);
      const question = { type: "phone_call_setup", request_id: randomUUID(), request: request.request };
      const answer = desktop && (await askDesktop(desktop, question));
      const { data: setup } = PhoneCallSetupReplySchema.safeParse(answer);
      reply(response, 200, setup ?? { ok: false, error: "offline" });
    },
  };
}
