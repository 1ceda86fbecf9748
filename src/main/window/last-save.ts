import { SAVE_DRAFTS_CHANNEL } from "@mivo/shared/bridge/channels";
import { appRequests } from "@mivo/shared/bridge/requests/app";
import { registerChannel } from "../app/request-channel";
import type { HostChannels, HostPage } from "../host";

/** Has a page save what was typed last, and tells whether all of it is stored; null when there is no page that could. */
export type LastSave = () => Promise<boolean> | null;

export function createLastSave(page: HostPage, channels: HostChannels): LastSave {
  let isThere = false;
  let end = (_isStored: boolean) => {};
  registerChannel(channels, appRequests.draftsSaved, { handle: (isStored) => end(isStored) });
  page.on("did-finish-load", () => {
    isThere = true;
  });
  const gone = () => {
    isThere = false;
    end(true);
  };
  page.on("process-gone", gone);
  page.on("destroyed", gone);
  return () => {
    if (!isThere) return null;
    return new Promise((resolve) => {
      end = resolve;
      page.send(SAVE_DRAFTS_CHANNEL);
    });
  };
}
