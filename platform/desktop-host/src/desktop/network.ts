import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { fileURLToPath } from "node:url";
import type { HostNetwork } from "../../../../src/main/host";
import { createRequest } from "./requests";

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".txt": "text/plain; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".gif": "image/gif",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
};

export function createNetwork(isOnline: () => boolean): HostNetwork {
  return {
    request: createRequest,
    isOnline,
    resolveProxy: async (url) => proxyFor(new URL(url), process.env),
    fetch: (url, init) => (/^file:/i.test(url) ? fetchFile(url) : fetch(url, init)),
  };
}

async function fetchFile(url: string): Promise<Response> {
  const path = fileURLToPath(url);
  // Whole, since it is handed on whole: in pieces, the page's script would take several times as long.
  const bytes = await readFile(path);
  return new Response(bytes, {
    headers: {
      "content-type": CONTENT_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream",
      "content-length": String(bytes.length),
    },
  });
}

/** The proxy that the environment names for an address, as programs on Linux read it. */
function proxyFor({ protocol, hostname }: URL, env: NodeJS.ProcessEnv): string {
  const read = (name: string) => env[name] || env[name.toUpperCase()] || "";
  const excepted = read("no_proxy")
    .split(",")
    .map((entry) => entry.trim().replace(/^\*?\./, ""))
    .filter(Boolean);
  if (excepted.some((entry) => entry === "*" || hostname === entry || hostname.endsWith(`.${entry}`)))
    return "DIRECT";
  const secure = protocol === "https:" || protocol === "wss:";
  const proxy = read(secure ? "https_proxy" : "http_proxy") || read("all_proxy");
  if (!proxy) return "DIRECT";
  const { protocol: kind, host } = new URL(proxy.includes("://") ? proxy : `http://${proxy}`);
  return kind.startsWith("socks") ? `SOCKS5 ${host}` : `${kind === "https:" ? "HTTPS" : "PROXY"} ${host}`;
}
