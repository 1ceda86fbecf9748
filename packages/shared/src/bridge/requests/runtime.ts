import { ConnectionProgressSchema, ConnectionResultSchema } from "../contract";
import { PowerEventSchema, PowerStampsSchema } from "../power-stamps";
import { definePushes, defineRequests } from "./define";

export const runtimeRequests = defineRequests({
  /** Where the Runtime is reached, or why it is not. */
  connection: { reply: ConnectionResultSchema },
  /** The same, after the main process made sure that the Runtime runs. */
  reconnect: { reply: ConnectionResultSchema },
  connectionProgress: { reply: ConnectionProgressSchema },
  powerStamps: { reply: PowerStampsSchema },
});

export const runtimePushes = definePushes({ onPowerEvent: PowerEventSchema });
