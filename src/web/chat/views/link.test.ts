import { expect, it } from "vitest";
import { decodeUtf8Base64, encodeUtf8Base64 } from "./base64";
import { viewEntryFromLink, viewUrl } from "./link";

it.each([
  ["report.md", "report.md"],
  ["./notes/a.MD#top", "notes/a.MD"],
  ["data/x.csv?x=1", "data/x.csv"],
  ["docs/../a.md", "a.md"],
  ["my%20file.md", "my file.md"],
  ["page.html", "page.html"],
  ["page.html?x=1", null],
  ["page.HTML", null],
  ["run.sh", null],
  ["/etc/a.md", null],
  ["C:/a.md", null],
  ["https://example.com/a.md", null],
  ["a%2Fb.md", null],
  ["a\\b.md", null],
  ["%2e%2e/a.md", null],
  ["../a.md", null],
  ["..", null],
  ["a%00.md", null],
  ["%ff.md", null],
  ["", null],
])("a link to %s shows %s", (href, entry) => {
  expect(viewEntryFromLink(href)).toBe(entry);
});

it("finds a view only on this computer or over a safe connection", () => {
  const mount = {
    mount_id: "m",
    entry: "notes/my file.md",
    capability: "c0",
    expires_at: "2030-01-01T00:00:00Z",
    local_origin: "http://127.0.0.1:1",
  };
  const path = "/views/c0/p/notes/my%20file.md";
  const places = {
    "http://127.0.0.1:1": `http://127.0.0.1:1${path}`,
    "https://relay.example": `https://relay.example${path}`,
    "http://127.0.0.1:1/": null,
    "http://example.com": null,
    "https://me@relay.example": null,
    "file:///": null,
  };
  for (const [origin, url] of Object.entries(places)) expect(viewUrl(mount, origin), origin).toBe(url);
});

it("writes text as Base64 and reads only what it would have written", () => {
  for (const text of ["", "\ufeffåøæ 🙂\r\n", "a".repeat(100_001)])
    expect(decodeUtf8Base64(encodeUtf8Base64(text) ?? "")).toBe(text);
  expect(encodeUtf8Base64("half \ud83d")).toBeNull();
  // Bits beyond the data, no padding, and bytes that are no text.
  for (const base64 of ["QR==", "QQ", "/w=="]) expect(decodeUtf8Base64(base64), base64).toBeNull();
});
