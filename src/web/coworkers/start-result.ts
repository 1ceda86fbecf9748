import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";

/** Why no chat has started. */
export type StartFailure = { readonly ok: false } & (
  | { readonly kind: "data" | "draft"; readonly beforeStart?: true }
  | { readonly kind: "runtime"; readonly error: RuntimeErrorData }
  | {
      readonly kind: "folder";
      readonly error: "unavailable" | "unreadable" | "invalid";
      readonly reason?: string;
      readonly reported?: boolean;
    }
  | { readonly kind: "files"; readonly reported?: boolean }
) & {
    /** The coworker's skills could not be read. */
    readonly skillReadError?: RuntimeErrorData;
    readonly skillReadRuntimeVersion?: string;
  };

interface StartedChat {
  readonly ok: true;
  readonly sessionId: string;
  /** The session was there already: an earlier try had started it. */
  readonly reused?: true;
}
export type StartResult = StartedChat | StartFailure;

/** The folder made for a personal chat is gone. */
export const isLaunchFolderMissing = (result: StartResult): boolean =>
  !result.ok &&
  result.kind === "folder" &&
  result.skillReadError?.code === "path_not_found" &&
  result.skillReadError.details?.reason === "launch_cwd";
