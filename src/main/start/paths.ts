import { join } from "node:path";

/** The address that the main window loads. */
export const APP_START_URL = "mivo://app/";

/** The script that runs in the page before the page's own code. */
export const preloadPath = (appPath: string): string => join(appPath, "dist/main/bridge.cjs");

/** Tray images and icons. */
export const resourceDirectory = (appPath: string): string => join(appPath, "resources");

/** The packages that stand between Mivo and some AI apps. */
export const adapterPackages = (appPath: string): string => join(resourceDirectory(appPath), "adapters");

/** Where an AI app's install script lies while it runs. */
export const installDirectory = (location: { readonly userData: string }): string =>
  join(location.userData, "tmp");
