import { createExternalStore } from "@mivo/shared/stores/external-store";

const picks = createExternalStore(null);

/** Hears whenever Mivo may have come to reach another folder, until the returned function is called. */
export const onFolderPicked = picks.subscribe;

export const notifyFolderPicked = (): void => picks.set(null);
