import type { Attachment } from "@mivo/shared/records/attachment";
import { draftAttachmentsFromUploads } from "../../stores/draft";
import { memoizeByObject } from "../../stores/memo";
import type { TurnUserMessage } from "../transcript/model/model";

export type SentMessage = Pick<TurnUserMessage, "text" | "personText" | "author" | "attachments">;

const NAMELESS = { image: "", document: "" };

/** The files, folders and links that went with a message. */
export const sentFiles = memoizeByObject(
  ({ text, attachments = [], personText }: SentMessage): readonly Attachment[] =>
    draftAttachmentsFromUploads(text, attachments, NAMELESS, undefined, personText).attachments,
);
