/** Tells this page from every other one, also from the one that stood here before a reload. */
export const PAGE_ID: string = crypto.randomUUID();

const lockOf = (page: string) => `mivo.page:${page}`;

/** Lets the other pages see for how long this one lives. However it ends, the browser releases the lock. */
export function showPageLife(): void {
  void navigator.locks.request(lockOf(PAGE_ID), () => new Promise(() => {}));
}

/** Resolves once that page has ended. */
export const endOfPage = (page: string): Promise<void> =>
  navigator.locks.request(lockOf(page), { mode: "shared" }, () => {});
