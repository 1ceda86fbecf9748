import { EngineRequestSchema, EngineResultSchema } from "../../engines/contract";
import { defineRequests } from "./define";

const request = { payload: EngineRequestSchema, reply: EngineResultSchema };

export const engineRequests = defineRequests({
  engineInstall: request,
  engineLogin: request,
  engineStatus: request,
});
