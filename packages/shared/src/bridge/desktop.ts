import { z } from "zod";

// What the page asks of the desktop around its window. All objects here are strict.

export const NotificationRequestSchema = z.strictObject({
  kind: z.enum(["approval", "result", "stopped"]),
  title: z.string().min(1),
  body: z.string(),
  sessionId: z.string().min(1),
});
export type NotificationRequest = z.infer<typeof NotificationRequestSchema>;

export const NotificationClickSchema = z.strictObject({ sessionId: z.string().min(1) });

export const BadgeRequestSchema = z.strictObject({ count: z.int().nonnegative() });

export const LoginItemRequestSchema = z.strictObject({ openAtLogin: z.boolean() });
