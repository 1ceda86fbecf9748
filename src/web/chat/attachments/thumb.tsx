import { useState } from "react";
import { Icon } from "../../ui/icon";
import type { IconName } from "../../ui/icons";

interface AttachmentThumbProps {
  readonly icon: IconName;
  /** A small picture of the file, as a data URL. */
  readonly picture?: string | undefined;
}

/** What stands for a file beside its name. */
export function AttachmentThumb({ icon, picture }: AttachmentThumbProps) {
  const [broken, setBroken] = useState<string>();
  return (
    <span className="flex size-picture-thumb shrink-0 items-center justify-center overflow-hidden rounded-md bg-raised text-secondary">
      {picture && picture !== broken ? (
        <img
          src={picture}
          alt=""
          draggable={false}
          onError={() => setBroken(picture)}
          className="size-full object-cover"
        />
      ) : (
        <Icon name={icon} size={18} />
      )}
    </span>
  );
}
