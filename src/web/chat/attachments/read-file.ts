export const readFileAsDataUrl = (file: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error("File could not be read"));
    reader.readAsDataURL(file);
  });

/** What stands behind the comma. */
export const base64Of = (dataUrl: string): string => dataUrl.slice(dataUrl.indexOf(",") + 1);

/** The page's policy does not let it fetch a data: address. */
export const blobOfDataUrl = (dataUrl: string): Blob =>
  new Blob([Uint8Array.from(atob(base64Of(dataUrl)), (character) => character.charCodeAt(0))]);

/** A file that has changed since it was chosen, or is gone; a folder looks the same. */
export const isUnreadableFile = (error: unknown): boolean =>
  error instanceof DOMException && ["NotFoundError", "NotReadableError"].includes(error.name);
