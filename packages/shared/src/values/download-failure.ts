import { z } from "zod";

/** Why a download failed; "host" when it led to a host that is not trusted. */
export const DownloadFailureSchema = z.enum(["network", "space", "verification", "storage", "host"]);
export type DownloadFailure = z.infer<typeof DownloadFailureSchema>;
