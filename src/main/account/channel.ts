import { type AccountEvent, AccountRequestSchema } from "@mivo/shared/account/contract";
import { ACCOUNT_CHANNEL, ACCOUNT_EVENT_CHANNEL } from "@mivo/shared/bridge/channels";
import { registerChannel } from "../app/request-channel";
import type { HostChannels, HostWindow } from "../host";
import { reportMainError } from "../process/errors";
import type { AccountService } from "./service";

export function registerAccountIpc(
  channels: HostChannels,
  { request }: Pick<AccountService, "request">,
): void {
  registerChannel(channels, ACCOUNT_CHANNEL, {
    payload: AccountRequestSchema,
    refuse(error) {
      reportMainError(error, { site: "main.account.ipc" });
      return { ok: false, error: "invalid" };
    },
    handle: request,
  });
}

/** Tells every window what happened to the account outside of it. */
export const accountEventSender =
  (windows: () => readonly HostWindow[]) =>
  (event: AccountEvent): void => {
    for (const { page } of windows()) page.send(ACCOUNT_EVENT_CHANNEL, event);
  };
