import { RUNTIME_SERVER } from "@mivo/shared/tools/tables";
import { expect, it } from "vitest";
import { serverToolIn } from "../harness/tool-reports";
import { serverName } from "./chat-connectors";

it.each([
  ["mivo", "runtime_post"],
  ["mivo runtime", "post"],
  ["cua", "driver-click"],
  ["Mail", "send"],
])("never takes a tool of the connector %s for one of Mivo's own", (connector, tool) => {
  const name = serverName(connector, []);
  for (const joined of [`mcp__${name}__${tool}`, `${name}_${tool}`, `${name}-${tool}`])
    expect(serverToolIn(joined, [RUNTIME_SERVER, "cua-driver", name])).toEqual({ server: name, tool });
});
