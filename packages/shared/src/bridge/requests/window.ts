import { LocaleRequestSchema } from "../../i18n/locales";
import { RailSchema, WindowCommandSchema } from "../contract";
import { BadgeRequestSchema, LoginItemRequestSchema, NotificationRequestSchema } from "../desktop";
import { defineRequests, NO_REPLY } from "./define";

export const windowRequests = defineRequests({
  windowControl: { payload: WindowCommandSchema, reply: NO_REPLY },
  setRail: { payload: RailSchema, reply: NO_REPLY },
  notify: { payload: NotificationRequestSchema, reply: NO_REPLY },
  setBadge: { payload: BadgeRequestSchema, reply: NO_REPLY },
  setLocale: { payload: LocaleRequestSchema, reply: NO_REPLY },
  setLoginItem: { payload: LoginItemRequestSchema, reply: NO_REPLY },
});
