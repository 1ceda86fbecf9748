import { toastStore } from "./toasts";

/** What the notices say that show, by their texts' keys. */
export const toastTitles = () => toastStore.getSnapshot().map(({ title }) => title.key);
