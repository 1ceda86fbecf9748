import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import { AI_APP_CATALOG } from "../apps/names";
import { ENGINE_MARKS } from "./marks";

interface EngineIconProps {
  /** The id of an AI app, or the name of something that has no mark. */
  readonly engine: string;
  readonly size?: number;
}

/** The mark of an AI app in the colour of the text around it. */
export function EngineIcon({ engine, size = 18 }: EngineIconProps) {
  const { data: id } = EngineIdSchema.safeParse(engine);
  if (id === undefined)
    return (
      <span aria-hidden="true" className="font-semibold text-small">
        {engine.slice(0, 1).toLocaleUpperCase()}
      </span>
    );
  return (
    <svg
      role="img"
      aria-label={AI_APP_CATALOG[id].name}
      viewBox="0 0 24 24"
      width={size}
      height={size}
      fill="currentColor"
      fillRule="evenodd"
      className="shrink-0"
    >
      <path d={ENGINE_MARKS[id]} />
    </svg>
  );
}

interface EngineIconTileProps extends Pick<EngineIconProps, "engine"> {
  /** As large as the other tiles of a settings list. */
  readonly small?: boolean;
}

export const EngineIconTile = ({ engine, small = false }: EngineIconTileProps) => (
  <span
    className={`flex shrink-0 items-center justify-center bg-raised text-primary ${small ? "size-tile rounded-sm" : "size-control rounded-md"}`}
  >
    <EngineIcon engine={engine} size={small ? 16 : 18} />
  </span>
);
