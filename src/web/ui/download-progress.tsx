export interface DownloadStatus {
  /** Bytes of the whole, and bytes of it that are here. */
  readonly size: number;
  readonly downloaded: number;
}

interface DownloadProgressProps {
  readonly label: string;
  /** Without it the bar only shows that something goes on. */
  readonly status?: DownloadStatus | null;
}

export function DownloadProgress({ label, status }: DownloadProgressProps) {
  return (
    <progress
      className="mivo-download-progress"
      aria-label={label}
      {...(status && { max: status.size, value: status.downloaded })}
    />
  );
}
