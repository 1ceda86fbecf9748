import type { Send } from "@mivo/shared/bridge/members";

export const registerViewFrame =
  (send: Send): Send =>
  async (input) => {
    const { ViewFrameRegisterSchema, ViewFrameReplySchema } = await import("./checks");
    const { data } = ViewFrameRegisterSchema.safeParse(input);
    return data ? ViewFrameReplySchema.parse(await send(data)) : { ok: false, error: "invalid" };
  };

/** An input that no frame can have been registered with is as good as revoked. */
export const revokeViewFrame =
  (send: Send): Send =>
  async (input) => {
    const { ViewFrameRevokeSchema, ViewFrameRevokedSchema } = await import("./checks");
    const { data } = ViewFrameRevokeSchema.safeParse(input);
    return data ? ViewFrameRevokedSchema.parse(await send(data)) : { ok: true };
  };
