import { z } from "zod";

/** A socket of the application's main process that only its own Runtime may use. */
export const PrivateEndpointAddressSchema = z.strictObject({
  path: z.string().min(1).max(4096),
  secret: z.string().regex(/^[0-9a-f]{64}$/),
});
export type PrivateEndpointAddress = z.infer<typeof PrivateEndpointAddressSchema>;

/** How the Runtime is told who moves the pointer and types. */
export const ComputerUseHostSchema = z.strictObject({
  computer_use: PrivateEndpointAddressSchema.extend({ provider: z.literal(true).optional() }),
});
