import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { NodeStreamableHTTPServerTransport } from "@modelcontextprotocol/node";
import { rolldown } from "rolldown";
import { createGreeter } from "./testing-greeter";

export interface GreeterSite {
  readonly url: string;
  close(): void;
}

/** Greets those who send the key. */
export async function startGreeterSite(key: string): Promise<GreeterSite> {
  const transports = new Map<string, NodeStreamableHTTPServerTransport>();
  const site = createServer(async (request, response) => {
    if (request.headers.authorization !== `Bearer ${key}`) return void response.writeHead(401).end();
    const known = transports.get(String(request.headers["mcp-session-id"]));
    const transport =
      known ??
      new NodeStreamableHTTPServerTransport({
        sessionIdGenerator: randomUUID,
        onsessioninitialized: (id) => void transports.set(id, transport),
      });
    if (!known) await createGreeter("site").connect(transport);
    await transport.handleRequest(request, response);
  });
  await new Promise<void>((listening) => site.listen(0, "127.0.0.1", listening));
  const close = () => {
    site.close();
    site.closeAllConnections();
  };
  return { url: `http://127.0.0.1:${(site.address() as AddressInfo).port}/mcp`, close };
}

/** Builds that command and gives the path of its program. */
export async function buildGreeterCommand(folder: string, key: string): Promise<string> {
  const entry = join(folder, "greeter-entry.ts");
  const source = join(dirname(fileURLToPath(import.meta.url)), "testing-greeter.ts");
  const call = `await serveGreeterCommand(${JSON.stringify(key)});`;
  writeFileSync(entry, `import { serveGreeterCommand } from ${JSON.stringify(source)};\n${call}\n`);
  const bundle = await rolldown({
    input: entry,
    platform: "node",
    logLevel: "warn",
  });
  const program = join(folder, "greeter.mjs");
  await bundle.write({ file: program, format: "esm", codeSplitting: false });
  await bundle.close();
  return program;
}
