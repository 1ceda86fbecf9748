import { exhaustedResource } from "./exhausted-resource";

/** What keeps the Runtime from its data, where the person can do something about it. */
type Obstacle =
  | { readonly code: "out_of_resources"; readonly resource: "disk" | "memory" }
  | { readonly code: "folder_not_writable" }
  | { readonly code: "store_newer" };

export function obstacleIn(error: unknown): Obstacle | null {
  const resource = exhaustedResource(error);
  if (resource) return { code: "out_of_resources", resource };
  const { code } = error as { readonly code?: unknown };
  if (code === "store_newer") return { code };
  return /^(EACCES|EPERM|EROFS|SQLITE_READONLY.*)$/.test(String(code))
    ? { code: "folder_not_writable" }
    : null;
}

/** Nothing may be changed or deleted that the newer version still reads. */
export const newerStoreError = () =>
  Object.assign(new Error("The store was written by a newer version of Mivo"), { code: "store_newer" });
