/*
 * Shows, ends or sets up this computer's registration at a relay, with output as text or as one
 * JSON object a line. The folder's secrets are opened before anything else is looked up. Signing
 * in keeps a fixed order: show the code, obtain the access token, look up who is registered now,
 * register, and then have a running daemon follow. The state comes from that daemon where it
 * answers, and from the folder otherwise.
 */
import { createKeychain } from "@mivo/node/keychain";
import { RelayReplaceAnswerSchema } from "@mivo/shared/relay/presence";
import { relayUrl } from "../relay/configuration";
import { leaveRelay, registerAtRelay, relayHolder, relayOrigin, relayState } from "../relay/relay";
import { type DeviceCode, SignInRefusal, signInAtRelay } from "../relay/sign-in";
import { readInstallId } from "../runtime/own-files";
import { FROM_OUTSIDE, openSecrets } from "../secrets/secret-files";
import type { Terminal } from "./command-line";
import { daemonRelayState } from "./daemon-process";

/** Whether this computer can be reached from elsewhere. */
export async function runRelayCommand(
  directory: string,
  [action, ...options]: readonly string[],
  terminal: Terminal,
): Promise<number | null> {
  const isJson = options.includes("--json");
  const { environment } = terminal;
  await openSecrets(directory, createKeychain(environment), FROM_OUTSIDE);
  const url = relayUrl(directory, environment);
  switch (action) {
    case "status": {
      const state = await currentState(directory, url);
      terminal.write(isJson ? JSON.stringify({ state }) : `relay: ${state}`);
      return 0;
    }
    case "logout":
      await leaveRelay(directory, url);
      // The answer is ignored: the call is there to make a running daemon follow the sign-out. It
      // gives null where no daemon answers, so signing out succeeds without one too.
      await daemonRelayState(directory, true);
      return 0;
    case "login": {
      const tell = (line: object, text: string) => terminal.write(isJson ? JSON.stringify(line) : text);
      try {
        // Thrown inside the try, so that a reader of JSON gets an error line with the code
        // "failed" for this as well.
        if (url === null) throw new Error("No relay is configured");
        await logIn(directory, url, options.includes("--confirm-replacement"), terminal, tell);
        return 0;
      } catch (error) {
        // Only a refusal by the relay sign-in carries its own code. The error is thrown on after
        // the JSON line, so the command still fails for its caller.
        const code = error instanceof SignInRefusal ? error.code : "failed";
        if (isJson) terminal.write(JSON.stringify({ type: "error", code }));
        throw error;
      }
    }
    default:
      return null;
  }
}

const currentState = async (directory: string, url: string | null, isNew = false) =>
  (await daemonRelayState(directory, isNew)) ?? relayState(directory, url);

async function logIn(
  directory: string,
  url: string,
  confirmReplacement: boolean,
  terminal: Terminal,
  tell: (line: object, text: string) => void,
): Promise<void> {
  const origin = relayOrigin(url);
  const showCode = ({ user_code, verification_uri, verification_uri_complete }: DeviceCode) =>
    tell(
      { type: "verification", user_code, verification_uri, verification_uri_complete },
      `Open ${verification_uri} and enter the code ${user_code}`,
    );
  const accessToken = await signInAtRelay(origin, showCode);
  const runtime_id = readInstallId(directory);
  const runtime = await relayHolder(origin, accessToken);
  // The question comes up only if the caller asked for it and the holder is a different
  // installation. Registering the same installation again, or calling without
  // --confirm-replacement, goes straight on.
  if (confirmReplacement && runtime && runtime.runtime_id !== runtime_id) {
    const name = runtime.host_name ?? runtime.runtime_id;
    tell({ type: "replacement", runtime }, `${name} is connected. Answer {"replace":true} to use this one.`);
    // Nothing has been registered yet, so a no leaves everything as it was. The command still ends
    // with 0; a program tells the cases apart by "kept" and "result".
    if (!isYes(await terminal.readLine())) return tell({ type: "kept", runtime }, `${name} stays connected.`);
  }
  await registerAtRelay(directory, origin, accessToken, runtime_id);
  // The true makes the daemon take up the new registration before it reports; otherwise the state
  // could still be that of the old one.
  const state = await currentState(directory, url, true);
  tell({ type: "result", state }, `relay: ${state}`);
}

/**
 * Whatever is not a well-formed answer counts as a no, including the empty line that stands for
 * closed input.
 */
function isYes(line: string): boolean {
  try {
    return RelayReplaceAnswerSchema.parse(JSON.parse(line)).replace;
  } catch {
    return false;
  }
}
