import * as z from "zod/mini";

// A view is a small page of the Runtime's on the loopback address, embedded in a frame of the page. All
// shapes here are strict.

/** The origin of a loopback address with a port, written exactly as the browser writes it. */
function isViewOrigin(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const url = new URL(text);
  return url.origin === text && url.protocol === "http:" && url.hostname === "127.0.0.1" && url.port !== "";
}

export const ViewFrameRegisterSchema = z.strictObject({
  mount_id: z.string().check(z.minLength(1)),
  origin: z.string().check(z.refine(isViewOrigin)),
});

export const ViewFrameReplySchema = z.discriminatedUnion("ok", [
  z.strictObject({ ok: z.literal(true), frame_id: z.string().check(z.minLength(1)) }),
  z.strictObject({ ok: z.literal(false), error: z.enum(["invalid", "refused"]) }),
]);
export type ViewFrameReply = z.infer<typeof ViewFrameReplySchema>;

export const ViewFrameRevokeSchema = z.strictObject({ frame_id: z.string().check(z.minLength(1)) });

export const ViewFrameRevokedSchema = z.strictObject({ ok: z.literal(true) });
export type ViewFrameRevoked = z.infer<typeof ViewFrameRevokedSchema>;
