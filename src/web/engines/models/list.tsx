import type { ModelInfo } from "@mivo/shared/runtime/protocol/harness";
import { useVirtualizer } from "@tanstack/react-virtual";
import { useRef } from "react";
import { observeVisibleRect } from "../../hooks/visible-rect";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { StatusBadge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { Switch } from "../../ui/switch";
import type { ModelChange, ModelListItem } from "./items";

interface VirtualModelListProps {
  readonly items: readonly ModelListItem[];
  /** The change that is being saved; nothing else can be changed meanwhile. */
  readonly saving: ModelChange | null;
  readonly onChange: (change: ModelChange) => void;
}

const ESTIMATED_HEIGHT = 80;
const OVERSCAN = 3;
const INITIAL_RECT = { width: 640, height: 440 };

const keyOf = (item: ModelListItem): string =>
  JSON.stringify([item.engine, item.kind, item.kind === "group" ? item.catalogue : item.model.id]);

/** Some apps have hundreds of models: only those near the view are in the page. */
export function VirtualModelList({ items, saving, onChange }: VirtualModelListProps) {
  const box = useRef<HTMLDivElement>(null);
  const virtualizer = useVirtualizer<HTMLElement, HTMLElement>({
    count: items.length,
    getScrollElement: () => box.current,
    getItemKey: (index) => {
      const item = items[index];
      return item ? keyOf(item) : index;
    },
    estimateSize: () => ESTIMATED_HEIGHT,
    measureElement: (element) => element.getBoundingClientRect().height || ESTIMATED_HEIGHT,
    overscan: OVERSCAN,
    initialRect: INITIAL_RECT,
    observeElementRect: observeVisibleRect,
    directDomUpdates: true,
    directDomUpdatesMode: "position",
  });
  return (
    <div
      ref={box}
      className="max-h-bubble overflow-y-auto overscroll-contain rounded-lg border border-subtle bg-surface"
    >
      {/* biome-ignore lint/a11y/useSemanticElements: only some of the items are there, which a list element cannot say. */}
      <div role="list" ref={virtualizer.containerRef} className="relative">
        {virtualizer.getVirtualItems().map(({ key, index }) => {
          const item = items[index];
          return (
            // biome-ignore lint/a11y/useSemanticElements: see the list.
            <div
              key={key}
              role="listitem"
              aria-posinset={index + 1}
              aria-setsize={items.length}
              data-index={index}
              ref={virtualizer.measureElement}
              className={`absolute top-0 left-0 w-full border-subtle ${index > 0 ? "border-t" : ""}`}
            >
              {item?.kind === "group" && (
                <GroupHeading item={item} disabled={saving !== null} onChange={onChange} />
              )}
              {item?.kind === "model" && (
                <ModelRow
                  model={item.model}
                  on={item.on}
                  disabled={saving !== null}
                  busy={saving?.engine === item.engine && saving.ids.includes(item.model.id)}
                  onChange={(on) => onChange({ engine: item.engine, ids: [item.model.id], on })}
                />
              )}
            </div>
          );
        })}
      </div>
    </div>
  );
}

interface GroupHeadingProps {
  readonly item: Extract<ModelListItem, { readonly kind: "group" }>;
  readonly disabled: boolean;
  readonly onChange: (change: ModelChange) => void;
}

function GroupHeading({ item, disabled, onChange }: GroupHeadingProps) {
  const { text, formatNumber } = useI18n();
  const { engine, app, catalogue, on: count, ids } = item;
  const values = { app, count, total: formatNumber(item.total) };
  const label =
    catalogue === null
      ? text("engines.models.group", values)
      : text("engines.models.catalogueGroup", { ...values, catalogue });
  const all = [
    { on: true, key: "engines.models.turnAllOn" },
    { on: false, key: "engines.models.turnAllOff" },
  ] as const;
  return (
    <div className="flex flex-wrap items-center justify-between gap-x-space-16 gap-y-space-4 bg-sidebar px-space-14 py-space-8">
      <h3 className="wrap-anywhere min-w-0 font-semibold text-small">{label}</h3>
      <span className="-mx-space-12 flex gap-space-4">
        {all.map(({ on, key }) => (
          <Button
            key={key}
            variant="ghost"
            size="sm"
            track={key}
            disabled={disabled}
            onClick={() => onChange({ engine, ids, on })}
          >
            {text(key)}
          </Button>
        ))}
      </span>
    </div>
  );
}

const TIERS = {
  low: "chat.engineMenu.lowTier",
  mid: "engines.models.midTier",
  high: "engines.models.highTier",
  frontier: "engines.models.frontierTier",
} as const satisfies Readonly<Record<NonNullable<ModelInfo["tier"]>, MessageKey>>;

function tagsOf({ tier, metadata_capabilities: can }: ModelInfo): readonly MessageKey[] {
  return [
    tier && TIERS[tier],
    can?.reasoning && ("engines.models.reasoning" as const),
    can?.tool_call && ("engines.models.tools" as const),
    can?.input_modalities.includes("image") && ("engines.models.images" as const),
  ].filter((key) => typeof key === "string");
}

interface ModelRowProps {
  readonly model: ModelInfo;
  readonly on: boolean;
  readonly disabled: boolean;
  readonly busy: boolean;
  readonly onChange: (on: boolean) => void;
}

export function ModelRow({ model, on, disabled, busy, onChange }: ModelRowProps) {
  const { text, formatCompact, formatUsd } = useI18n();
  const { id, context_tokens: context, price } = model;
  const name = model.friendly_name || model.name || id;
  const tags = tagsOf(model);
  const facts = [
    ...(context === undefined ? [] : [text("engines.models.context", { context: formatCompact(context) })]),
    ...(price
      ? [text("engines.models.price", { input: formatUsd(price.input), output: formatUsd(price.output) })]
      : []),
  ];
  return (
    <div className="flex items-center gap-space-16 px-space-14 py-space-10">
      <div className="flex min-w-0 flex-1 flex-col gap-space-4">
        <div className="flex flex-col">
          <span className="wrap-anywhere font-semibold">{name}</span>
          {name !== id && <span className="wrap-anywhere font-mono text-caption text-secondary">{id}</span>}
        </div>
        {(tags.length > 0 || facts.length > 0) && (
          <div className="flex flex-wrap items-center gap-x-space-8 gap-y-space-4 text-caption text-secondary">
            {tags.map((key) => (
              <StatusBadge key={key} tone="neutral" dot={false} label={text(key)} />
            ))}
            {facts.length > 0 && <span>{facts.join(" · ")}</span>}
          </div>
        )}
      </div>
      <Switch
        inline
        label={id}
        track="engines.details.modelsHeading"
        checked={on}
        disabled={disabled}
        busy={busy}
        onChange={onChange}
      />
    </div>
  );
}
