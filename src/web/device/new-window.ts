/** Opens an address in a window that cannot reach this page. */
export const openNewWindow = (url: string): void => {
  window.open(url, "_blank", "noopener");
};
