import { SessionIdSchema } from "@mivo/shared/runtime/ids";
import { z } from "zod";
import { projectCandidates } from "../sessions/project-candidates";
import { defineTool } from "./tool";

const MAX_PAGE = 500;

export const runtimeAdmin = defineTool({
  name: "runtime_admin",
  description: "What the Runtime knows beyond one session",
  audience: "app",
  input: z.object({
    action: z.enum(["sessions", "project_candidates"]),
    state: z.enum(["open", "all"]).default("all"),
    before: SessionIdSchema.optional(),
    limit: z.int().min(1).max(MAX_PAGE).default(MAX_PAGE),
  }),
  async run({ action, state, before, limit }, { context }) {
    switch (action) {
      case "sessions":
        return context.sessions.list({ open: state === "open", before, limit });
      case "project_candidates":
        return { candidates: await projectCandidates(context) };
    }
  },
});
