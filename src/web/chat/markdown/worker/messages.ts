import { z } from "zod";

export interface MarkdownWorkerRequest {
  readonly text: string;
  /** Heading of the footnotes. */
  readonly footnotes: string;
  /** Label of a footnote's link back; its first "{n}" stands for the number. */
  readonly backReference: string;
  /** Whether links to local drives are kept. */
  readonly localFiles: boolean;
  /** Markdown without it. */
  readonly format?: "csv";
}

/** `progress` says that the worker is about to try the next piece. */
export const MarkdownWorkerReplySchema = z.union([
  z.object({ progress: z.literal(true) }),
  z.object({ blocks: z.array(z.string()).nullable() }),
]);

/** The worker's last message for a request. */
export interface MarkdownWorkerReply {
  /** null for a document that is broken or would take too long to draw. */
  readonly blocks: readonly string[] | null;
  /** The longest time that one piece took, in milliseconds. */
  readonly maximum: number;
  readonly total: number;
}
