import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { startTestRuntime, type TestRuntime } from "../../../platform/runtime/src/daemon/testing";
import { observeHandledErrors } from "../process/errors";
import { connectRecordsRuntime, type RecordsRuntime } from "./records-runtime";

let runtime: TestRuntime;
let records: RecordsRuntime;
beforeAll(async () => {
  runtime = await startTestRuntime();
});
afterAll(() => runtime.stop());
afterEach(async () => {
  vi.restoreAllMocks();
  await records.close();
});

const secret = "0".repeat(64);

/** The handoffs that the Runtime has taken, by their paths. */
function watchHandoffs() {
  const taken: string[] = [];
  const original = fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (url, init) => {
    const response = await original(url, init);
    const { pathname } = new URL(String(url));
    if (pathname.startsWith("/app/")) taken.push(`${pathname} ${response.status}`);
    return response;
  });
  return taken;
}

it("tells listeners of records, and the Runtime of the endpoints at each connection", async () => {
  const taken = watchHandoffs();
  const connection = async () => ({ url: runtime.url, token: runtime.token });
  const brokerEndpoint = { path: "/broker", secret, provider: true } as const;
  records = connectRecordsRuntime(
    connection,
    { brokerEndpoint },
    { rediscover: connection, quitting: () => false, powerEpoch: () => 0 },
  );
  const heard: unknown[] = [];
  records.listen((change) => heard.push(change));
  await records.publishPrivateEndpoint(async () => ({ path: "/metadata", secret }));
  await vi.waitFor(() => expect(heard).toEqual([null]));
  await vi.waitFor(() => expect(taken).toHaveLength(2));
  expect(taken.sort()).toEqual(["/app/computer-use-host 204", "/app/model-metadata-host 204"]);

  const put = (collection: string) =>
    records.tools.connection.callTool({
      name: "records_put",
      arguments: { collection, id: "r1", value: {} },
    });
  await put("phone_notice_locale");
  await put("projects");
  await vi.waitFor(() => expect(heard).toEqual([null, { table: "projects", id: "r1" }]));

  records.reconnect();
  await vi.waitFor(() => expect(taken).toHaveLength(4));
  expect(heard.at(-1)).toBeNull();
});

it("reports a broker that cannot be handed over, and publishes again after a failure", async () => {
  const sites: string[] = [];
  observeHandledErrors(async (_, { site }) => sites.push(site));
  const taken = watchHandoffs();
  const connection = async () => ({ url: runtime.url, token: runtime.token });
  const options = { rediscover: connection, quitting: () => false, powerEpoch: () => 0 };
  records = connectRecordsRuntime(connection, { brokerEndpoint: { path: "", secret } }, options);
  const endpoint = vi.fn().mockResolvedValue({ path: "/metadata", secret });
  for (let attempt = 0; attempt < 3; attempt++) endpoint.mockRejectedValueOnce(new Error("no socket"));
  await expect(records.publishPrivateEndpoint(endpoint)).rejects.toThrow(
    "Could not prepare the private metadata endpoint",
  );
  await vi.waitFor(() => expect(sites).toContain("main.cua-handoff"));
  records.reconnect();
  await vi.waitFor(() => expect(taken).toContain("/app/model-metadata-host 204"));
  observeHandledErrors(async () => {});
});
