import { AccountEventSchema, AccountReplySchema, AccountRequestSchema } from "../../account/contract";
import { definePushes, defineRequests } from "./define";

export const accountRequests = defineRequests({
  account: { payload: AccountRequestSchema, reply: AccountReplySchema },
});

export const accountPushes = definePushes({ onAccountEvent: AccountEventSchema });
