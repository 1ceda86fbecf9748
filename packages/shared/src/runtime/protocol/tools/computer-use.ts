import { z } from "zod";
import {
  BrowserAllowedReplySchema,
  BrowserBeginReplySchema,
  BrowserListReplySchema,
  COMPUTER_USE_ARGUMENTS,
  ComputerUseAcknowledgeReplySchema,
  ComputerUsePrepareReplySchema,
  ComputerUseSessionReplySchema,
} from "../../computer-use";
import { defineTools } from "./define";

const action = <Action extends keyof typeof COMPUTER_USE_ARGUMENTS, Output extends z.ZodType>(
  name: Action,
  output: Output,
) => ({
  /** `proof` is the secret of the main process's own socket, which nobody else can know. */
  input: () => z.object({ proof: z.string().min(1), ...COMPUTER_USE_ARGUMENTS[name] }),
  output: () => output,
});

const NothingSchema = z.strictObject({});

export const computerUseTools = defineTools({
  /** What the main process asks, which shows the questions about computer use and serves the screen. */
  app_computer_use: {
    prepare: action("prepare", ComputerUsePrepareReplySchema),
    retry: action("retry", ComputerUsePrepareReplySchema),
    acknowledge: action("acknowledge", ComputerUseAcknowledgeReplySchema),
    remember: action("remember", ComputerUseSessionReplySchema),
    notice: action("notice", ComputerUseSessionReplySchema),
    browsers: action("browsers", BrowserListReplySchema),
    remove_browser: action("remove_browser", NothingSchema),
    review: action("review", NothingSchema),
    browser_begin: action("browser_begin", BrowserBeginReplySchema),
    browser_wait: action("browser_wait", BrowserAllowedReplySchema),
    browser_answer: action("browser_answer", BrowserAllowedReplySchema),
  },
});
