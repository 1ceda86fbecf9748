import type { AccountEvent } from "@mivo/shared/account/contract";
import { accountPushes, accountRequests } from "@mivo/shared/bridge/requests/account";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostWindow } from "../host";
import { reportMainError } from "../process/errors";
import type { AccountService } from "./service";

export function registerAccountIpc(
  channels: HostChannels,
  { request }: Pick<AccountService, "request">,
): void {
  registerChannel(channels, accountRequests.account, {
    refuse(error) {
      reportMainError(error, { site: "main.account.ipc" });
      return { ok: false, error: "invalid" } as const;
    },
    handle: request,
  });
}

/** Tells every window what happened to the account outside of it. */
export const accountEventSender =
  (windows: () => readonly HostWindow[]) =>
  (event: AccountEvent): void => {
    for (const { page } of windows()) pushTo(page, accountPushes.onAccountEvent, event);
  };
