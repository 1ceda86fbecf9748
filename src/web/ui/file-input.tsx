import type { Ref } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { trackUsage } from "../telemetry/usage";

interface HiddenFileInputProps {
  /** For the visible control, which calls its `click`. */
  readonly ref: Ref<HTMLInputElement>;
  readonly label: string;
  readonly onFiles: (files: readonly File[]) => void;
  readonly accept?: string;
  readonly multiple?: boolean;
  readonly capture?: "user" | "environment";
  /** The message key under which choices are counted. */
  readonly track?: MessageKey;
}

export function HiddenFileInput({ ref, label, onFiles, track, ...input }: HiddenFileInputProps) {
  return (
    <input
      {...input}
      ref={ref}
      type="file"
      hidden
      aria-label={label}
      onChange={({ target }) => {
        const files = [...(target.files ?? [])];
        if (track && files.length > 0) trackUsage("action", track);
        onFiles(files);
        // Otherwise choosing the same file again would be no change.
        target.value = "";
      }}
    />
  );
}
