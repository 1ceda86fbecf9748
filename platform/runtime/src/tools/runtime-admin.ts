import { ProjectSecretsProtocolSchema } from "@mivo/shared/connectors/credentials";
import { ConnectorSignInRequestSchema, ConnectorStoreRequestSchema } from "@mivo/shared/connectors/store";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { z } from "zod";
import { isNetworkFolder } from "../folders/network-folder";
import { projectCandidates } from "../folders/project-candidates";
import { refuse } from "../refusal";
import { defineTool } from "./tool";

const MAX_PAGE = 500;

export const runtimeAdmin = defineTool({
  name: "runtime_admin",
  description: "What the Runtime knows beyond one session",
  audience: "app",
  input: z.object({
    action: z.enum([
      "sessions",
      "project_candidates",
      "network_folder",
      "configure_project_secret",
      "connector_store",
      "connector_sign_in",
      "connector_registry",
    ]),
    state: z.enum(["open", "all"]).default("all"),
    before: SessionIdSchema.optional(),
    limit: z.int().min(1).max(MAX_PAGE).default(MAX_PAGE),
    folder: z.string().min(1).optional(),
    project_secret: ProjectSecretsProtocolSchema.optional(),
    connector: ConnectorStoreRequestSchema.optional(),
    sign_in: ConnectorSignInRequestSchema.optional(),
    prepare_address: z.string().max(4096).optional(),
    authorization_result: z.literal(true).optional(),
  }),
  async run(
    { action, state, before, limit, folder, project_secret, connector, sign_in, prepare_address },
    { context },
  ) {
    switch (action) {
      case "sessions":
        return context.sessions.list({ open: state === "open", before, limit });
      case "project_candidates": {
        const candidates = await projectCandidates(context);
        context.workFolders.offer(candidates.map(({ path }) => path));
        return { candidates };
      }
      case "network_folder":
        return { network: await isNetworkFolder(folder ?? missing("folder")) };
      case "configure_project_secret":
        return { result: context.projectSecrets.configure(project_secret ?? missing("project_secret")) };
      case "connector_store":
        return { result: await context.connectors.answer(connector ?? missing("connector")) };
      case "connector_sign_in":
        return { result: await context.connectors.signIn(sign_in ?? missing("sign_in")) };
      case "connector_registry":
        return {
          result: await context.connectors.authorizationOf(prepare_address ?? missing("prepare_address")),
        };
    }
  },
});

const missing = (field: string) => refuse("invalid_params", `${field} is missing`, { field });
