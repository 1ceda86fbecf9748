import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, it } from "vitest";
import { createMapTiles } from "./map-tiles";

it("asks the map's makers once for each tile that there is", async () => {
  const asked: string[] = [];
  const server = createServer(({ url = "" }, response) => {
    const isBusy = url === "/2/1/1.png" && !asked.includes(url);
    asked.push(url);
    response.writeHead(isBusy ? 503 : 200, { "content-type": "image/png" }).end("tile");
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const tileAt = createMapTiles(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);

  const tile = new TextEncoder().encode("tile");
  expect(await Promise.all([tileAt("1/0/1.png"), tileAt("1/0/1.png")])).toEqual([tile, tile]);
  expect(await tileAt("2/1/1.png")).toBeNull();
  expect(await tileAt("2/1/1.png")).toEqual(tile);
  for (const path of ["1/2/0.png", "20/0/0.png", "1/0/../0.png", "1/0/0.png?key=1"])
    expect(await tileAt(path)).toBeNull();
  expect(asked).toEqual(["/1/0/1.png", "/2/1/1.png", "/2/1/1.png"]);
  server.close();
});
