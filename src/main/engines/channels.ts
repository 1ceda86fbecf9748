import { enginePushes, engineRequests } from "@mivo/shared/bridge/requests/engines";
import type {
  EngineLoginCode,
  EngineLoginControl,
  EngineLoginEvent,
  EngineRequest,
  EngineResult,
} from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { recordActivity } from "@mivo/shared/report/activity";
import { breadcrumbTime } from "@mivo/shared/report/breadcrumbs";
import { whenPageLeaves } from "../app/page-leaves";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostPage } from "../host";
import { reportMainError } from "../process/errors";
import type { Reply } from "../process/runner";
import type { EngineAction } from "./commands";
import type { EngineRun } from "./runner";

const INVALID_ENGINE_REPLY = { ok: false, error: "invalid" } as const;
const ACCEPTED = { ok: true, code: 0 } as const;

/** A sign-in that runs for a page; each page has one for an AI app at most. */
interface LoginOperation {
  readonly engine: EngineId;
  /** Chosen by the page; Claude's sign-in may go without. */
  readonly id: string | undefined;
  readonly abort: AbortController;
  readonly result: Promise<EngineResult>;
  reply?: Reply | undefined;
  hasSubmitted: boolean;
  lastOutput?: EngineLoginEvent;
}

type LoginOperations = Map<EngineId, LoginOperation>;

/** Serves what a page asks of AI apps. Several may sign in side by side. */
export function registerEngineChannels(
  channels: HostChannels,
  run: (run: EngineRun) => Promise<EngineResult>,
): void {
  const pages = new Map<HostPage, LoginOperations>();

  /** The sign-ins of a page as long as it shows the document that began them: no other could answer them. */
  function loginsOf(page: HostPage): LoginOperations {
    const known = pages.get(page);
    if (known) return known;
    const logins: LoginOperations = new Map();
    pages.set(page, logins);
    const forget = () => {
      for (const { abort } of logins.values()) abort.abort();
      logins.clear();
    };
    whenPageLeaves(page, forget);
    page.on("destroyed", () => pages.delete(page));
    return logins;
  }

  function runFor(
    page: HostPage,
    action: EngineAction,
    { id: engine, operation_id }: EngineRequest,
    operation?: () => LoginOperation | undefined,
    signal?: AbortSignal,
  ): Promise<EngineResult> {
    return run({
      action,
      engine,
      signal,
      listener: {
        onStep: (step) => pushTo(page, enginePushes.onEngineInstallStep, { id: engine, step }),
        onProgress: (progress) => pushTo(page, enginePushes.onEngineInstallStep, { id: engine, ...progress }),
        onOutput(output, reply) {
          const event = { id: engine, output, ...(operation_id !== undefined && { operation_id }) };
          const current = operation?.();
          if (current) {
            current.lastOutput = event;
            if (!current.hasSubmitted) current.reply = reply;
          }
          pushTo(page, enginePushes.onEngineLoginOutput, event);
        },
      },
    });
  }

  function logIn(page: HostPage, request: EngineRequest): Promise<EngineResult> | EngineResult {
    const { id: engine, operation_id: id } = request;
    const logins = loginsOf(page);
    const running = logins.get(engine);
    if (running) {
      if (running.id !== id) return INVALID_ENGINE_REPLY;
      if (running.lastOutput) pushTo(page, enginePushes.onEngineLoginOutput, running.lastOutput);
      return running.result;
    }
    if (id === undefined && engine !== "claude") return runFor(page, "login", request);
    const abort = new AbortController();
    let operation: LoginOperation | undefined;
    const result = runFor(page, "login", request, () => operation, abort.signal).finally(() => {
      if (logins.get(engine) === operation) logins.delete(engine);
    });
    operation = { engine, id, abort, result, hasSubmitted: false };
    logins.set(engine, operation);
    return result;
  }

  function submitCode(page: HostPage, message: EngineLoginCode): EngineResult {
    const isAntigravity = "id" in message;
    const tell = (stage: "submitted" | "ipc_accepted" | "ipc_rejected") => {
      if (!isAntigravity) return;
      const timestamp = breadcrumbTime(Date.now());
      recordActivity({ timestamp, category: "engines.signInReply", data: { stage } });
    };
    tell("submitted");
    const login = loginsOf(page).get(isAntigravity ? "antigravity" : "claude");
    const isMeant = !isAntigravity || login?.id === message.operation_id;
    if (!login?.reply || !isMeant) {
      tell("ipc_rejected");
      return INVALID_ENGINE_REPLY;
    }
    const { reply } = login;
    login.reply = undefined;
    login.hasSubmitted = true;
    reply(`${message.code}\n`);
    tell("ipc_accepted");
    return ACCEPTED;
  }

  function control(page: HostPage, message: EngineLoginControl): EngineResult {
    const login = [...loginsOf(page).values()].find(({ id }) => id === message.operation_id);
    if (!login) return INVALID_ENGINE_REPLY;
    if (message.action === "cancel") {
      login.abort.abort();
      return ACCEPTED;
    }
    if (login.engine !== "opencode" || !login.reply) return INVALID_ENGINE_REPLY;
    login.reply(message.input);
    return ACCEPTED;
  }

  const refuse = (error: unknown): EngineResult => {
    reportMainError(error, { site: "main.engine.request" });
    return INVALID_ENGINE_REPLY;
  };
  const withoutOperation = (request: EngineRequest) =>
    request.operation_id === undefined ? null : refuse(new Error("Only a sign-in has an operation id"));

  registerChannel(channels, engineRequests.engineInstall, {
    refuse,
    handle: (request, { page }) => withoutOperation(request) ?? runFor(page, "install", request),
  });
  registerChannel(channels, engineRequests.engineStatus, {
    refuse,
    handle: (request, { page }) => withoutOperation(request) ?? runFor(page, "status", request),
  });
  registerChannel(channels, engineRequests.engineLogin, {
    refuse,
    handle(message, { page }) {
      if ("code" in message) return submitCode(page, message);
      if ("action" in message) return control(page, message);
      return logIn(page, message);
    },
  });
}
