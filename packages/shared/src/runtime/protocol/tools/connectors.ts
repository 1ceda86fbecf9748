import { z } from "zod";
import {
  ProjectSecretsProtocolSchema,
  ProjectSecretsResultSchema,
  SecretIntakeResultSchema,
} from "../../../connectors/credentials";
import { ConnectorAuthorizationSchema } from "../../../connectors/registry";
import {
  ConnectorSignInRequestSchema,
  ConnectorSignInStateSchema,
  ConnectorStoreRequestSchema,
} from "../../../connectors/store";
import { defineTools } from "./define";

export const connectorTools = defineTools({
  runtime_admin: {
    configure_project_secret: {
      input: () => z.object({ project_secret: ProjectSecretsProtocolSchema }),
      output: () =>
        z.object({
          result: z.union([ProjectSecretsResultSchema.shape.result, SecretIntakeResultSchema.shape.result]),
        }),
    },
    connector_store: {
      input: () => z.object({ connector: ConnectorStoreRequestSchema }),
      /** Each kind of request has an answer of its own. */
      output: () => z.object({ result: z.unknown() }),
    },
    connector_sign_in: {
      input: () => z.object({ sign_in: ConnectorSignInRequestSchema }),
      output: () => z.object({ result: ConnectorSignInStateSchema }),
    },
    /** How one signs in to the service at an address. */
    connector_registry: {
      input: () =>
        z.object({
          prepare_address: z.string().max(4096),
          authorization_result: z.literal(true).optional(),
        }),
      output: () => z.object({ result: ConnectorAuthorizationSchema }),
    },
  },
});
