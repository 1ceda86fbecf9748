import { ConnectionProgressSchema, ConnectionResultSchema } from "../contract";
import { PowerStampsSchema } from "../power-stamps";
import { defineRequests } from "./define";

export const runtimeRequests = defineRequests({
  /** Where the Runtime is reached, or why it is not. */
  connection: { reply: ConnectionResultSchema },
  /** The same, after the main process made sure that the Runtime runs. */
  reconnect: { reply: ConnectionResultSchema },
  connectionProgress: { reply: ConnectionProgressSchema },
  powerStamps: { reply: PowerStampsSchema },
});
