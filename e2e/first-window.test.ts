import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, it } from "vitest";
import { APP_VERSION_CHANNEL } from "../packages/shared/src/bridge/channels";
import { type RunningMivo, startMivo } from "./mivo";

let mivo: RunningMivo;
beforeAll(async () => {
  mivo = await startMivo();
});
afterAll(() => mivo?.stop());

it("asks the main process through the bridge, also after a reload", async () => {
  const versionShown = () => mivo.page.getByText(/^\d+\.\d+\.\d+$/).textContent();
  const version = await versionShown();
  await mivo.page.reload();
  expect(await versionShown()).toBe(version);
  expect(await mivo.page.evaluate(() => window.mivo?.appVersion())).toBe(version);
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
    await new Promise((resolve) => setTimeout(resolve, 100));
    style.remove();
    frame.remove();
    return directives;
  });
  expect(refused).toEqual(expect.arrayContaining(["connect-src", "style-src-elem", "frame-src"]));
});

it("gives the bridge to the page itself and to no frame in it", async () => {
  const views = createServer((_request, response) =>
    response.end("<script>document.title = typeof mivo + typeof globalThis.mivo</script>"),
  );
  await new Promise<void>((resolve) => views.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(views.address() as AddressInfo).port}/views/one`;
  await mivo.page.evaluate(async (src) => {
    const frame = document.createElement("iframe");
    const loaded = new Promise((resolve) => frame.addEventListener("load", resolve));
    frame.src = src;
    document.body.append(frame);
    await loaded;
  }, address);

  const frame = mivo.page.frame({ url: address });
  expect(await frame?.title()).toBe("undefinedundefined");
  const request = { frame: address, channel: APP_VERSION_CHANNEL };
  await expect(mivo.desktop.send("request-as", request)).rejects.toThrow("mivo://app pages only");
  views.close();
});

it("refuses a page from elsewhere in its own window", async () => {
  await mivo.page.goto("data:text/html,elsewhere");
  expect(await mivo.page.evaluate(() => typeof window.mivo)).toBe("undefined");
  const request = { frame: "data:text/html,elsewhere", channel: APP_VERSION_CHANNEL };
  await expect(mivo.desktop.send("request-as", request)).rejects.toThrow("mivo://app pages only");
});
