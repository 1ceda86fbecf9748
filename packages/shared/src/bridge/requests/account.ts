import { AccountReplySchema, AccountRequestSchema } from "../../account/contract";
import { defineRequests } from "./define";

export const accountRequests = defineRequests({
  account: { payload: AccountRequestSchema, reply: AccountReplySchema },
});
