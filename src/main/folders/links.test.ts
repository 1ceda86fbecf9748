/*
 * Runs `resolveLocalPath` against an in-memory link table posing as a Windows disk, then checks
 * both the outcome and which paths were looked up.
 */
import { expect, it } from "vitest";
import { type PathServices, resolveLocalPath } from "./links";

/** A Windows computer with these links; everything else on it is a plain folder. */
function windows(links: Readonly<Record<string, string>>) {
  const seen: string[] = [];
  const services: PathServices = {
    platform: "win32",
    async lstat(path) {
      seen.push(path);
      return { isSymbolicLink: () => path in links };
    },
    readlink: async (path) => links[path] ?? "",
    realpath: async (path) => path,
  };
  return { services, seen };
}

/**
 * `chain(2)` links C:\0 to C:\1 and that to C:\2, a plain folder.
 */
const chain = (length: number) =>
  Object.fromEntries(Array.from({ length }, (_, index) => [`C:\\${index}`, `C:\\${index + 1}`]));

// With C:\a linked to ..\c, C:\a\b continues as C:\c\b, since `..` at the root stays there. The
// walk throws on reaching depth 40, so 39 links pass.
it.each<[string, Readonly<Record<string, string>>, string | null]>([
  ["\\\\server\\share", {}, "network folders are not supported"],
  ["//server/share", {}, "network folders are not supported"],
  ["C:\\a\\b", { "C:\\a": "\\\\server\\share" }, "network folders are not supported"],
  ["C:\\a\\b", { "C:\\a": "..\\c", "C:\\c\\b": "//server/share" }, "network folders are not supported"],
  ["C:\\a\\b", { "C:\\a": "..\\c", "C:\\c\\b": "d" }, null],
  ["\\\\?\\C:\\a", {}, null],
  ["C:\\0", chain(39), null],
  ["C:\\0", chain(40), "too many symbolic links"],
])("follows %s over %j", async (path, links, failure) => {
  const { services, seen } = windows(links);
  const resolved = resolveLocalPath(path, services);
  if (failure) await expect(resolved).rejects.toThrow(failure);
  else await expect(resolved).resolves.toBe(path);
  // Rejecting is not enough: the share must never have reached `lstat`, as the lookup itself would
  // contact the server.
  expect(seen.filter((step) => step.startsWith("\\\\s"))).toEqual([]);
});
