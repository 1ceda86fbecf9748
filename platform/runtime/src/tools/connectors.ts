import { connectorTools } from "@mivo/shared/runtime/protocol/tools/connectors";
import { serveTools } from "./tool";

export const connectorHandlers = serveTools(connectorTools, {
  runtime_admin: {
    configure_project_secret: {
      description: "The passwords and keys of a project, without their values",
      run: ({ project_secret }, { context }) => ({
        result: context.projectSecrets.configure(project_secret),
      }),
    },
    connector_store: {
      description: "The connectors of this computer, and where they are switched on",
      run: async ({ connector }, { context }) => ({ result: await context.connectors.answer(connector) }),
    },
    connector_sign_in: {
      description: "Sign in to the service of a connector",
      run: async ({ sign_in }, { context }) => ({ result: await context.connectors.signIn(sign_in) }),
    },
    connector_registry: {
      description: "Whether the service at an address wants a sign-in",
      run: async ({ prepare_address }, { context }) => ({
        result: await context.connectors.authorizationOf(prepare_address),
      }),
    },
  },
});
