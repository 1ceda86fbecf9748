import { PT_BR_CATALOG } from "./index";

/** The build leaves here only what the page may show before it has loaded anything but its start. */
export const FIRST_TEXTS = PT_BR_CATALOG;
