import { LocaleRequestSchema } from "../../i18n/locales";
import { MenuCommandSchema, RailSchema, WindowCommandSchema, WindowStateSchema } from "../contract";
import {
  BadgeRequestSchema,
  LoginItemRequestSchema,
  NotificationClickSchema,
  NotificationRequestSchema,
} from "../desktop";
import { definePushes, defineRequests, NO_REPLY } from "./define";

export const windowRequests = defineRequests({
  windowControl: { payload: WindowCommandSchema, reply: NO_REPLY },
  setRail: { payload: RailSchema, reply: NO_REPLY },
  notify: { payload: NotificationRequestSchema, reply: NO_REPLY },
  setBadge: { payload: BadgeRequestSchema, reply: NO_REPLY },
  setLocale: { payload: LocaleRequestSchema, reply: NO_REPLY },
  setLoginItem: { payload: LoginItemRequestSchema, reply: NO_REPLY },
});

export const windowPushes = definePushes({
  onWindowState: WindowStateSchema,
  onMenuCommand: MenuCommandSchema,
  onNotificationClick: NotificationClickSchema,
});
