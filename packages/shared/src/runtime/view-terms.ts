// What a coworker's page may do and use while Mivo shows it. Coworkers are told so, and the Runtime holds pages to it.

/** The public hosts of packages from which scripts and styles may come. */
export const VIEW_PACKAGE_ORIGINS = [
  "https://cdn.jsdelivr.net",
  "https://unpkg.com",
  "https://cdnjs.cloudflare.com",
] as const;

const MIB = 1024 * 1024;

export const VIEW_FILE_MAX_BYTES = 2 * MIB;
/** For each file of the project that the page reads. */
export const VIEW_RESOURCE_MAX_BYTES = 64 * MIB;
/** For everything that the page reads until it is loaded anew. */
export const VIEW_LOAD_MAX_BYTES = 128 * MIB;
export const VIEW_LOAD_MAX_REQUESTS = 128;
export const VIEW_MAP_MAX_ZOOM = 19;
