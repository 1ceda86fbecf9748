import { mitLicence } from "@mivo/shared/marketplace/licence";

/** Whether a file in an item's own folder says under which terms others may use it. */
export const isLicence = (path: string): boolean => /^licen[cs]e(?:\.[^/]*)?$/i.test(path);

/** Goes with an item that has none: all that is published is published under these terms. */
export const MIT_LICENCE = mitLicence("the author credited with this item");
