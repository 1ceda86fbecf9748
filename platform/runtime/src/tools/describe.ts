import type { Tool as McpTool } from "@modelcontextprotocol/server";
import { z } from "zod";
import type { Tool } from "./tool";

/** The list of the tools as clients read it; one with actions stands there once, with what they all take. */
export function describeTools(tools: readonly Tool[]): readonly McpTool[] {
  const names = [...new Set(tools.map(({ name }) => name))];
  return names.map((name) => {
    const parts = tools.filter((tool) => tool.name === name);
    const schemas = parts.map(({ input }) => schemaOf(input()));
    const [only] = schemas;
    if (only && parts[0]?.action === undefined)
      return { name, description: parts[0]?.description, inputSchema: only };
    const action = { type: "string", enum: parts.map((part) => part.action) };
    const properties = Object.assign({ action }, ...schemas.map((schema) => schema.properties));
    return {
      name,
      description: parts.map((part) => `${part.action}: ${part.description}`).join("\n"),
      inputSchema: { type: "object", properties, required: ["action"] },
    };
  });
}

function schemaOf(input: z.ZodObject): McpTool["inputSchema"] {
  const { $schema: _, ...schema } = z.toJSONSchema(input, { io: "input", unrepresentable: "any" });
  return schema as McpTool["inputSchema"];
}
