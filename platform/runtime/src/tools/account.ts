import { z } from "zod";
import { accountFolders, readLocalAccount, selectLocalAccount } from "../account/local-account";
import { PolicyAccountSchema } from "../account/machine-policy";
import { defineTool } from "./tool";

const AccountSchema = z.strictObject({ user_id: z.string().min(1), organization_id: z.string().min(1) });

export const localAccount = defineTool({
  name: "local_account",
  description: "Whose account is used on this computer, and the folders that belong to it",
  audience: "app",
  input: z.object({
    action: z.discriminatedUnion("kind", [
      z.strictObject({ kind: z.literal("read") }),
      z.strictObject({
        kind: z.literal("select"),
        account: AccountSchema.nullable(),
        if_version: z.int().min(0),
      }),
      z.strictObject({
        kind: z.literal("folders"),
        account: AccountSchema,
        /** "open" for folders to look at, "work" for those that coworkers may work in. */
        projection: z.enum(["open", "work"]),
      }),
    ]),
  }),
  run({ action }, { context: { database, directory, workFolders } }) {
    switch (action.kind) {
      case "read":
        return { result: readLocalAccount(database) };
      case "select":
        return { result: selectLocalAccount(database, action.account, action.if_version) };
      case "folders": {
        const own = accountFolders(database, directory, action.account);
        const folders =
          action.projection === "open"
            ? own
            : [...new Set([...workFolders.chosen(), ...own.filter(workFolders.allows)])];
        return { result: { folders } };
      }
    }
  },
});

export const scheduleAccount = defineTool({
  name: "schedule_account",
  description: "Whose scheduled tasks may run on this computer",
  audience: "app",
  input: z.object({ account: AccountSchema.nullable() }),
  run({ account }, { context: { desktop } }) {
    desktop.tell({ scheduleAccount: account });
    return { ok: true };
  },
});

export const appMachinePolicy = defineTool({
  name: "app_machine_policy",
  description: "Whose settings say what coworkers may do on this computer",
  audience: "app",
  input: z.object({
    action: z.enum(["account", "refresh"]),
    account: PolicyAccountSchema.nullable().optional(),
  }),
  run({ action, account = null }, { context: { machinePolicy } }) {
    // The settings themselves are read anew whenever they count.
    if (action === "refresh") return { reloaded: machinePolicy.isKnown() };
    machinePolicy.setAccount(account);
    return { reloaded: true };
  },
});

export const appSystemLocale = defineTool({
  name: "app_system_locale",
  description: "How the person's computer writes dates and numbers",
  audience: "app",
  input: z.object({ system_locale: z.string().min(2).max(64) }),
  run({ system_locale }, { context: { desktop } }) {
    desktop.tell({ systemLocale: system_locale });
    return {};
  },
});
