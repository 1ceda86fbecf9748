import { join } from "node:path";

/** Everything of the Runtime lives in one folder of the application's own. */
export const runtimeDirectory = ({ userData }: { readonly userData: string }): string =>
  join(userData, "runtime");

/** The Runtime's configuration, written by the Runtime and its commands. */
export const runtimeTomlPath = (location: { readonly userData: string }): string =>
  join(runtimeDirectory(location), "runtime.toml");
