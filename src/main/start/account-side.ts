/*
 * Assembles what depends on the signed-in person: folder grants, the account service, the
 * marketplace and its export, wired to the host's channels and the Runtime's tools. A selected
 * account flows from the service into the schedule writer and the roots database, and a change
 * there resets the marketplace and the export. The order matters, because the callbacks handed to
 * the account service use objects that are created after it. Account requests therefore start only
 * at the end, once all of these exist.
 */
import { join } from "node:path";
import type { AccountRequest } from "@mivo/shared/account/contract";
import { withDesktopVersionHeaders } from "../account/api";
import { createAvatarCache } from "../account/avatar";
import { accountEventSender, registerAccountIpc } from "../account/channel";
import { type AccountRecords, openRootsDatabase } from "../account/roots-database";
import { createScheduleAccountWriter } from "../account/schedule-account";
import { createAccountService } from "../account/service";
import type { ConfirmedAccount } from "../account/session";
import { signInWithBrowser } from "../account/sign-in";
import type { AccountVault } from "../account/vault";
import { wireFolderChannels } from "../folders/channels";
import { createPicker } from "../folders/dialogs";
import { wireFolderGrants } from "../folders/grants";
import { createMarketplaceClient, registerMarketplaceIpc } from "../marketplace/client";
import { registerMarketplaceExportIpc, runMarketplaceExport } from "../marketplace/export";
import { reportMainError } from "../process/errors";
import { reportHandoffFailure } from "../runtime/handoff";
import { createMachinePolicyWriter } from "../runtime/machine-policy";
import { startMetadataBroker } from "../runtime/metadata-broker";
import { runtimeDirectory } from "../runtime/paths";
import type { RecordsRuntime } from "../runtime/records-runtime";
import { returnLink } from "./instance";
import type { ServiceUrls } from "./services";
import type { Startup } from "./start-parts";

interface AccountSideParts {
  readonly runtime: RecordsRuntime;
  readonly services: ServiceUrls;
  readonly vault: AccountVault;
  /** Hears each confirmation by the account service, and null once nobody is signed in. */
  readonly onAccount: (confirmed: ConfirmedAccount | null) => void;
}

/** Builds everything that belongs to the signed-in person, on top of the Runtime; gives their records. */
export async function openAccountRecords(startup: Startup, parts: AccountSideParts): Promise<AccountRecords> {
  const { host, build, location, channel, lifetime } = startup;
  const { app, channels, network, shell, windows } = host;
  const { runtime, services, vault } = parts;
  const { tools } = runtime;
  const runtimeFolder = runtimeDirectory(location);
  const notify = accountEventSender(windows.all);

  // Folders that the person chose, and what coworkers may do in them
  const roots = openRootsDatabase(runtime, () => {
    // The rest of the main process hears that the person left before the pages are told.
    startup.personLeft.emit();
    // Their page may not have asked for it.
    notify({ event: "expired" });
  });
  const grantPickedFolder = wireFolderGrants({
    channels,
    tools,
    runtimeDirectory: runtimeFolder,
    rootsReloaded: () => notify({ event: "roots" }),
    documents: () => app.path("documents"),
  });
  wireFolderChannels({
    channels,
    tools,
    runtimeDirectory: runtimeFolder,
    database: roots.database,
    picker: createPicker(windows, host.dialogs),
    shell,
    grantPickedFolder,
  });
  const writeMachinePolicy = createMachinePolicyWriter(runtime);
  runtime.listenConfigReload(() => notify({ event: "engines" }));

  // The account
  const writeScheduleAccount = createScheduleAccountWriter(runtime, runtimeFolder);
  // Writes null for the schedule and deselects the roots together, so that neither keeps an
  // account the other has dropped. The write is not awaited.
  const clearScheduleAccount = () => {
    void writeScheduleAccount(null);
    roots.select(null);
  };
  const stored = vault.read().catch((error) => reportMainError(error, { site: "main.account.request" }));
  // Only null counts as nobody being signed in. A vault that cannot be read is reported and leaves
  // the earlier selection alone, so a passing read error does not clear it.
  if ((await stored) === null) clearScheduleAccount();

  const versioned = { channel: channel.channel, version: build.version };
  // Shadows the global `fetch` for the rest of this function: the avatar cache, the account
  // service and the marketplace all send the desktop's channel and version through it.
  const fetch = withDesktopVersionHeaders(network.fetch, services.platform, versioned);
  // `marketplace` and `publication` are constants declared further down, so calling this before
  // both are assigned would throw.
  const forgetRequests = () => {
    marketplace.reset();
    publication.reset();
  };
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
    // Requests are forgotten only when `roots.select` returns true; otherwise the marketplace and
    // the export keep their state.
    select(selected) {
      void writeScheduleAccount(selected);
      if (roots.select(selected)) forgetRequests();
    },
    clearScheduleAccount,
    invalidate: forgetRequests,
  });

  // What is asked in its name
  const marketplace = createMarketplaceClient({
    base: services.platform,
    // The marketplace client passes a URL object, while the wrapped fetch is given its text.
    fetch: (url, init) => fetch(url.href, init),
    token: account.platformToken,
    submission: true,
    report: (error, marketplaceFailure) =>
      reportMainError(error, { site: "main.marketplace", marketplaceFailure }),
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
  // The export sends through the marketplace client's own `request`, so it must be created after
  // that client.
  const publication = runMarketplaceExport({ owner: roots.owner, tools, marketplace: marketplace.request });
  registerMarketplaceExportIpc(channels, publication);
  // Each account request, from the page or from the start below, takes this path. If the service
  // call or `roots.heard` rejects, the machine policy is not written and the caller gets the error
  // instead of a reply.
  const request = async (request: AccountRequest) => {
    const reply = await account.request(request);
    // The page then asks for what is this person's. At a start the Runtime knows them from before.
    if (request.op !== "read") await roots.heard();
    writeMachinePolicy(reply);
    return reply;
  };
  registerAccountIpc(channels, { request });
  // The page begins with the same question. By then the service has most often answered.
  void request({ op: "read" });
  // Returned without waiting for the read above, so the caller can hold the records before the
  // account service has answered.
  return roots.database;
}
