import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { chatCompletions } from "./models/chat-completions";
import { type Dialect, sendJson } from "./models/dialect";
import { messages } from "./models/messages";
import { responses } from "./models/responses";

// A scripted model for real AI apps, so that they can work without an account. It is asked in the way of the app's
// own maker; what the last message says chooses the answer.

const DIALECTS: Readonly<Record<string, Dialect>> = {
  "/v1/chat/completions": chatCompletions,
  "/v1/messages": messages,
  "/v1/responses": responses,
};

export interface ModelServer {
  /** The address that an AI app takes as the model's base address. */
  readonly url: string;
  close(): Promise<void>;
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return JSON.parse(Buffer.concat(chunks).toString("utf8"));
}

export async function startModelServer({ port = 0 } = {}): Promise<ModelServer> {
  const server = createServer(async (request, response) => {
    const { pathname } = new URL(request.url ?? "/", "http://127.0.0.1");
    try {
      const dialect = request.method === "POST" ? DIALECTS[pathname] : undefined;
      if (dialect) return await dialect(await readJson(request), response);
      const found = request.method === "GET" && pathname === "/v1/models";
      const list = { object: "list", data: [{ id: "scripted", object: "model" }] };
      sendJson(response, found ? 200 : 404, found ? list : {});
    } catch (error) {
      if (response.headersSent) response.end();
      else sendJson(response, 400, { error: { message: String(error) } });
    }
  });
  await new Promise<void>((done, fail) => server.once("error", fail).listen(port, "127.0.0.1", done));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    close: () =>
      new Promise((done) => {
        server.closeAllConnections();
        server.close(() => done());
      }),
  };
}
