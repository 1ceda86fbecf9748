import { join } from "node:path";
import { withDesktopVersionHeaders } from "../account/api";
import { createAvatarCache } from "../account/avatar";
import { accountEventSender, registerAccountIpc } from "../account/channel";
import { createScheduleAccountWriter } from "../account/schedule-account";
import { createAccountService } from "../account/service";
import type { ConfirmedAccount } from "../account/session";
import { signInWithBrowser } from "../account/sign-in";
import type { AccountVault } from "../account/vault";
import { createMarketplaceClient, registerMarketplaceIpc } from "../marketplace/client";
import { reportMainError } from "../process/errors";
import { reportHandoffFailure } from "../runtime/handoff";
import { startMetadataBroker } from "../runtime/metadata-broker";
import { runtimeDirectory } from "../runtime/paths";
import type { RecordsRuntime } from "../runtime/records-runtime";
import { returnLink } from "./instance";
import type { ServiceUrls } from "./services";
import type { Startup } from "./startup";

export interface AccountSideParts {
  readonly runtime: RecordsRuntime;
  readonly services: ServiceUrls;
  readonly vault: AccountVault;
  /** Hears each confirmation by the account service, and null once nobody is signed in. */
  readonly onAccount: (confirmed: ConfirmedAccount | null) => void;
}

/** Builds everything that belongs to the signed-in person, on top of the Runtime. */
export async function openAccountRecords(startup: Startup, parts: AccountSideParts): Promise<void> {
  const { host, build, location, channel, lifetime } = startup;
  const { channels, network, shell, windows } = host;
  const { runtime, services, vault } = parts;
  const runtimeFolder = runtimeDirectory(location);
  const notify = accountEventSender(windows.all);

  runtime.listenConfigReload(() => notify({ event: "engines" }));

  const writeScheduleAccount = createScheduleAccountWriter(runtime, runtimeFolder);
  const clearScheduleAccount = () => void writeScheduleAccount(null);
  const isSignedIn = await vault.read().catch((error) => {
    reportMainError(error, { site: "main.account.request" });
    return null;
  });
  if (!isSignedIn) clearScheduleAccount();

  const fetch = withDesktopVersionHeaders(network.fetch, services.platform, {
    channel: channel.channel,
    version: build.version,
  });
  const forgetAccount = () => marketplace.reset();
  const account = createAccountService({
    base: services.platform,
    organizationToken: services.organizationToken,
    vault,
    avatar: createAvatarCache(join(location.userData, "account-avatar.json"), fetch),
    fetch,
    isOnline: network.isOnline,
    open: shell.openExternal,
    signIn: (request) =>
      signInWithBrowser(request, {
        returnLink: build.packaged ? returnLink(channel.scheme, "signin") : null,
        packaged: build.packaged,
      }),
    notify,
    verified: parts.onAccount,
    select(selected) {
      void writeScheduleAccount(selected);
    },
    clearScheduleAccount,
    invalidate: forgetAccount,
  });

  const marketplace = createMarketplaceClient({
    base: services.platform,
    fetch: (url, init) => fetch(url.href, init),
    token: account.platformToken,
    submission: true,
    report: (error, detail) =>
      reportMainError(error, { site: "main.marketplace", marketplaceFailure: detail }),
  });
  registerMarketplaceIpc(channels, marketplace);
  await startMetadataBroker(
    lifetime,
    runtimeFolder,
    services.platform,
    account.platformToken,
    // The window does not wait until the Runtime has heard of it.
    (provider) => void runtime.publishPrivateEndpoint(provider).catch(reportHandoffFailure),
  );
  registerAccountIpc(channels, account);
}
