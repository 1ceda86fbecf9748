import { z } from "zod";
import {
  EngineLoginCodeSchema,
  EngineLoginControlSchema,
  EngineLoginEventSchema,
  EngineRequestSchema,
  EngineResultSchema,
  InstallStepEventSchema,
} from "../../engines/contract";
import { definePushes, defineRequests } from "./define";

const request = { payload: EngineRequestSchema, reply: EngineResultSchema };

export const engineRequests = defineRequests({
  engineInstall: request,
  /** Begins a sign-in, hands over what the person pasted or typed for a running one, or cancels it. */
  engineLogin: {
    ...request,
    payload: z.union([EngineRequestSchema, EngineLoginCodeSchema, EngineLoginControlSchema]),
  },
  engineStatus: request,
});

export const enginePushes = definePushes({
  /** What a running sign-in says. */
  onEngineLoginOutput: EngineLoginEventSchema,
  onEngineInstallStep: InstallStepEventSchema,
});
