import {
  ConnectorClipboardReplySchema,
  ConnectorClipboardRequestSchema,
  ProjectSecretsReplySchema,
  ProjectSecretsRequestSchema,
} from "../../connectors/credentials";
import { defineRequests } from "./define";

export const connectorRequests = defineRequests({
  connectorClipboard: { payload: ConnectorClipboardRequestSchema, reply: ConnectorClipboardReplySchema },
  projectSecrets: { payload: ProjectSecretsRequestSchema, reply: ProjectSecretsReplySchema },
});
