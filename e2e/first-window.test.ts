import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  APP_VERSION_CHANNEL,
  REQUEST_CHANNELS,
  type RequestChannel,
} from "../packages/shared/src/bridge/channels";
import { type RunningMivo, startMivo } from "./mivo";

let mivo: RunningMivo;
beforeAll(async () => {
  mivo = await startMivo();
});
afterAll(() => mivo?.stop());

it("asks the main process through the bridge, also after a reload", async () => {
  const askVersion = () => mivo.page.evaluate(() => window.mivo?.appVersion());
  const version = await askVersion();
  expect(version).toMatch(/^\d+\.\d+\.\d+$/);
  await mivo.page.reload();
  expect(await askVersion()).toBe(version);
});

it("tells the page how its window is, each time that it loads", async () => {
  const zoom = () => mivo.page.evaluate(() => document.documentElement.style.getPropertyValue("--zoom"));
  for (let load = 0; load < 5; load += 1) {
    await mivo.page.reload();
    await expect.poll(zoom).toBe("1");
  }
});

it("keeps the page's policy: its own files and the local Runtime, nothing else", async () => {
  const refused = await mivo.page.evaluate(async () => {
    const directives: string[] = [];
    document.addEventListener("securitypolicyviolation", (event) =>
      directives.push(event.effectiveDirective),
    );
    await fetch("https://example.invalid/").catch(() => {});
    const style = document.createElement("style");
    style.textContent = "body { display: none }";
    document.head.append(style);
    const frame = document.createElement("iframe");
    frame.src = "https://example.invalid/";
    document.body.append(frame);
    for (let waited = 0; waited < 20_000 && new Set(directives).size < 3; waited += 50)
      await new Promise((resolve) => setTimeout(resolve, 50));
    style.remove();
    frame.remove();
    return directives;
  });
  expect(refused).toEqual(expect.arrayContaining(["connect-src", "style-src-elem", "frame-src"]));
});

it("shows a registered view in a frame, without the bridge, and no other", async () => {
  const views = createServer((_request, response) =>
    response.end("<script>document.title = typeof mivo + typeof globalThis.mivo</script>"),
  );
  await new Promise<void>((resolve) => views.listen(0, "127.0.0.1", resolve));
  const origin = `http://127.0.0.1:${(views.address() as AddressInfo).port}`;
  const address = `${origin}/views/${"a1".repeat(32)}/p/view.html`;
  await mivo.page.evaluate(
    async ([src, from]) => {
      const request = { mount_id: "test", origin: from };
      const reply = (await window.mivo?.registerViewFrame(request)) as { frame_id: string };
      const frameId = reply.frame_id;
      for (const name of ["unregistered", frameId]) {
        const frame = document.createElement("iframe");
        const loaded = new Promise((resolve) => frame.addEventListener("load", resolve));
        Object.assign(frame, { name, src });
        document.body.append(frame);
        if (name === frameId) await loaded;
      }
    },
    [address, origin] as const,
  );

  const titles = () => {
    const shown = mivo.page.frames().filter((frame) => frame.url() === address);
    return Promise.all(shown.map((frame) => frame.title()));
  };
  await expect.poll(titles).toEqual(["undefinedundefined"]);
  const request = { frame: address, channel: APP_VERSION_CHANNEL };
  await expect(mivo.desktop.send("request-as", request)).rejects.toThrow("mivo://app pages only");
  views.close();
});

/** Request channels whose handler is yet to be built. The page's call fails until then. */
const NOT_THERE_YET: readonly RequestChannel[] = ["mivo:mac-permissions"];

it("serves every request channel, and none of them to a page from elsewhere", async () => {
  const frame = "data:text/html,elsewhere";
  await mivo.page.goto(frame);
  expect(await mivo.page.evaluate(() => typeof window.mivo)).toBe("undefined");
  const refusals = await Promise.all(
    REQUEST_CHANNELS.map(async (channel) => {
      const error = await mivo.desktop.send("request-as", { frame, channel }).catch(String);
      return [channel, error] as const;
    }),
  );
  const served = refusals.filter(([, error]) => error === "Error: mivo://app pages only");
  expect([...served.map(([channel]) => channel), ...NOT_THERE_YET].toSorted()).toEqual(
    REQUEST_CHANNELS.toSorted(),
  );
});
