import type { TypeSecretResult } from "@mivo/shared/runtime/computer-use";
import { z } from "zod";
import { type FocusedElement, isPasswordField } from "./focused-element";

interface DriverCall {
  readonly name: string;
  readonly arguments: object;
}

const ToolResultSchema = z.looseObject({
  isError: z.boolean().optional(),
  structuredContent: z.unknown(),
});
const RecordingSchema = z.looseObject({ enabled: z.boolean() });
/** The only way of typing in which the system itself decides where the keys go. */
const TypedSchema = z.looseObject({
  effect: z.literal("unverifiable"),
  route: z.literal("global_input"),
  delivery: z.looseObject({ mode: z.literal("foreground") }),
});

const CONTROL_CHARACTER = /\p{Cc}/u;
/** Together these two end what some systems take for markup. */
const PIECE_ENDS = /(?<=<)(?=\/)/;

/**
 * Types a password into the field that has the focus, if it is one for passwords; that is looked up right before each
 * piece. The text reaches no log and no report.
 */
export async function typeSecretIntoFocus(
  platform: NodeJS.Platform,
  callTool: (call: DriverCall, channel: string) => Promise<unknown>,
  channel: string,
  text: string,
  stillConnected: () => boolean,
  loadFocus: () => Promise<() => FocusedElement | null>,
): Promise<TypeSecretResult> {
  const canTell = platform === "darwin" || platform === "win32";
  if (!canTell || CONTROL_CHARACTER.test(text)) return "computer_use_unavailable";

  async function call(name: string, args: object): Promise<unknown> {
    const result = ToolResultSchema.parse(await callTool({ name, arguments: args }, channel));
    if (result.isError) throw new Error("Desktop input request failed");
    return result.structuredContent;
  }

  try {
    if (RecordingSchema.parse(await call("get_recording_state", {})).enabled)
      return "computer_use_unavailable";
    let readFocus: (() => FocusedElement | null) | undefined;
    for (const piece of text.split(PIECE_ENDS)) {
      if (!stillConnected()) return "computer_use_unavailable";
      readFocus ??= await loadFocus();
      if (!stillConnected()) return "computer_use_unavailable";
      if (!isPasswordField(focusOrNull(readFocus))) return "not_a_password_field";
      TypedSchema.parse(await call("type_text", { scope: "desktop", text: piece }));
    }
    return "typed";
  } catch {
    return "computer_use_unavailable";
  }
}

function focusOrNull(read: () => FocusedElement | null): FocusedElement | null {
  try {
    return read();
  } catch {
    return null;
  }
}
