import { projectMemoryTools } from "@mivo/shared/runtime/protocol/tools/project-memory";
import { changeMemory, readMemory } from "../memory/project-memory";
import { serveTools } from "./tool";

export const projectMemoryHandlers = serveTools(projectMemoryTools, {
  project_memory_write: {
    description: "What the coworkers of a project know; an edit changes one note of it",
    run: ({ project_id, edit }, { context }) => ({
      result: edit ? changeMemory(context, project_id, edit) : readMemory(context, project_id),
    }),
  },
});
