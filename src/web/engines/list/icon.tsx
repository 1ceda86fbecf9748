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

export const EngineIconTile = ({ engine }: Pick<EngineIconProps, "engine">) => (
  <span className="flex size-control shrink-0 items-center justify-center rounded-md bg-raised text-primary">
    <EngineIcon engine={engine} />
  </span>
);
