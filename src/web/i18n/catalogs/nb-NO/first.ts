/** The build leaves here only what the page may show before it has loaded anything but its start. */
export { NB_NO_CATALOG } from "./index";
