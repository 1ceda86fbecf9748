import { accountTools } from "@mivo/shared/runtime/protocol/tools/account";
import { storeSystemLocale } from "../account/device-region";
import { accountFolders, readLocalAccount, selectLocalAccount } from "../account/local-account";
import { serveTools } from "./tool";

export const accountHandlers = serveTools(accountTools, {
  local_account: {
    description: "Whose account is used on this computer, and the folders that belong to it",
    audience: "own_app",
    run({ action }, { context: { database, directory, notices, ownership, workFolders } }) {
      switch (action.kind) {
        case "read":
          return { result: readLocalAccount(database) };
        case "select": {
          const result = selectLocalAccount(database, action.account, action.if_version);
          const { account } = action;
          notices.publish({ type: "account", account, isAnother: result.version !== action.if_version });
          return { result };
        }
        case "folders": {
          const own = accountFolders(database, directory, action.account);
          const folders =
            action.projection === "open"
              ? own
              : [
                  ...new Set([
                    ...workFolders.chosen(ownership.scope()),
                    ...own.filter((folder) => workFolders.allows(folder)),
                  ]),
                ];
          return { result: { folders } };
        }
      }
    },
  },
  schedule_account: {
    description: "Whose scheduled tasks may run on this computer",
    audience: "own_app",
    run({ account }, { context: { desktop } }) {
      desktop.tell({ scheduleAccount: account });
      return { ok: true };
    },
  },
  app_machine_policy: {
    account: {
      description: "Whose settings say what coworkers may do on this computer",
      audience: "own_app",
      run({ account }, { context: { machinePolicy } }) {
        machinePolicy.setAccount(account);
        return { reloaded: true };
      },
    },
    refresh: {
      description: "Those settings have changed",
      // They are read anew whenever they count.
      run: (_, { context }) => ({ reloaded: context.machinePolicy.isKnown() }),
    },
  },
  app_system_locale: {
    description: "How the person's computer writes dates and numbers",
    audience: "own_app",
    run({ system_locale }, { context: { desktop, records } }) {
      desktop.tell({ systemLocale: system_locale });
      storeSystemLocale(records, system_locale);
      return {};
    },
  },
});
