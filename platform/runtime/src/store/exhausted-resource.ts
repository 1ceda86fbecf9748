/** What the computer has run out of, when an error of the operating system or the database says so. */
export function exhaustedResource(error: unknown): "disk" | "memory" | null {
  switch ((error as { readonly code?: unknown } | null)?.code) {
    case "ENOSPC":
    case "EDQUOT":
    case "SQLITE_FULL":
      return "disk";
    case "ENOMEM":
    case "SQLITE_NOMEM":
      return "memory";
    default:
      return null;
  }
}
