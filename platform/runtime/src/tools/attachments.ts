import { IMAGE_INLINE_MAX_BYTES, ImageMediaTypeSchema } from "@mivo/shared/runtime/protocol/attachments";
import { attachmentTools } from "@mivo/shared/runtime/protocol/tools/attachments";
import { refuse } from "../refusal";
import { serveTools } from "./tool";

export const attachmentHandlers = serveTools(attachmentTools, {
  attachment_put: {
    description: "Keeps a small file whole, to be sent with a message",
    run({ name, media_type, data_base64 }, { context }) {
      const data = Buffer.from(data_base64, "base64");
      if (data.length > IMAGE_INLINE_MAX_BYTES)
        refuse("value_too_large", "The file is too large", { max_bytes: IMAGE_INLINE_MAX_BYTES });
      return context.attachments.put(name, media_type, data);
    },
  },
  attachment_get: {
    description: "A whole picture that was attached to a message",
    async run({ attachment_id }, { context: { attachments } }) {
      const file = attachments.find(attachment_id);
      if (file.kind !== "image") refuse("invalid_params", "The attachment is no picture");
      const data = await attachments.shown(file);
      return {
        id: file.id,
        kind: file.kind,
        media_type: ImageMediaTypeSchema.parse(file.media_type),
        data_base64: data.toString("base64"),
      };
    },
  },
  attachment_upload: {
    begin: {
      description: "Begins to upload a file for a draft",
      run: (request, { context }) => context.attachments.uploads.begin(request),
    },
    chunk: {
      description: "Takes the next piece of a file",
      run: (request, { context }) => context.attachments.uploads.chunk(request),
    },
    status: {
      description: "How far an upload has come",
      run: (request, { context }) => context.attachments.uploads.status(request),
    },
    complete: {
      description: "Checks and keeps a file that has arrived whole",
      run: (request, { context }) => context.attachments.uploads.complete(request),
    },
    cancel: {
      description: "Gives up an upload",
      run: (request, { context }) => context.attachments.uploads.cancel(request),
    },
    finish: {
      description: "Keeps a file that has arrived whole from a page that is gone",
      run: (request, { context }) => context.attachments.uploads.finish(request),
    },
  },
  attachment_read: {
    metadata: {
      description: "What an upload became",
      run(place, { context }) {
        const { id, kind, media_type, bytes } = context.attachments.uploaded(place);
        return {
          metadata: {
            attachment:
              kind === "image"
                ? { id, kind, media_type: ImageMediaTypeSchema.parse(media_type), bytes }
                : { id, kind, media_type },
          },
        };
      },
    },
    preview: {
      description: "A small picture of an upload, where it is a picture",
      async run(place, { context: { attachments } }) {
        const file = attachments.uploaded(place);
        if (file.kind !== "image") return { preview: { media_type: null, data_base64: "" } };
        const data = await attachments.preview(file);
        return { preview: { media_type: "image/jpeg", data_base64: data.toString("base64") } };
      },
    },
    chunk: {
      description: "A part of an uploaded picture",
      async run({ offset, length, ...place }, { context: { attachments } }) {
        const file = attachments.uploaded(place);
        if (file.kind !== "image") refuse("invalid_params", "The attachment is no picture");
        const data = await attachments.shownPart(file, offset, length);
        return { chunk: { offset, total: file.bytes, data_base64: data.toString("base64") } };
      },
    },
  },
  attachment_selection: {
    read: {
      description: "The uploads that belong to a draft",
      run: ({ draft_id }, { context }) => context.attachments.selections(draft_id),
    },
    select: {
      description: "Adds an upload to a draft",
      run: ({ draft_id, app_scope = "", selection }, { context }) =>
        context.attachments.select(draft_id, app_scope, selection),
    },
    restore_stopped: {
      description: "Gives a draft the files of a message that was stopped",
      run: ({ draft_id, app_scope = "", source, attachment_ids }, { context }) =>
        context.attachments.restore(draft_id, app_scope, source, attachment_ids),
    },
  },
});
