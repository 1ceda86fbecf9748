import {
  EngineLoginEventSchema,
  EngineRequestSchema,
  EngineResultSchema,
  InstallStepEventSchema,
} from "../../engines/contract";
import { definePushes, defineRequests } from "./define";

const request = { payload: EngineRequestSchema, reply: EngineResultSchema };

export const engineRequests = defineRequests({
  engineInstall: request,
  engineLogin: request,
  engineStatus: request,
});

export const enginePushes = definePushes({
  /** What a running sign-in says. */
  onEngineLoginOutput: EngineLoginEventSchema,
  onEngineInstallStep: InstallStepEventSchema,
});
