import { isAppUpdatedError } from "@mivo/shared/runtime/protocol/errors";
import { type ComponentType, type FunctionComponent, use, useEffect } from "react";
import { loadPart } from "../i18n/load-part";

export interface LazyComponent<Props> extends FunctionComponent<Props> {
  /** Loads the code before anybody needs it, and once more after it could not be loaded. Never fails. */
  readonly preload: () => Promise<void>;
}

const Nothing = () => null;

/**
 * A view whose code is a part of the page by itself, loaded on first use below a `Suspense`. Once that is there it is
 * drawn at once, without the moment for which `React.lazy` shows the fallback. It draws nothing when its code went
 * away with an update: the page tells of that and is loaded anew.
 */
export function lazyComponent<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): LazyComponent<Props> {
  let component: ComponentType<Props> | undefined;
  let loading: Promise<ComponentType<Props>> | undefined;
  let hasFailed = false;

  const start = () => {
    loading ??= loadPart(load).then(
      (loaded) => {
        component = loaded;
        return loaded;
      },
      (error) => {
        if (isAppUpdatedError(error)) return Nothing;
        hasFailed = true;
        throw error;
      },
    );
    return loading;
  };

  // biome-ignore lint/correctness/noComponentHookFactories: called once for each part of the page.
  function Lazy(props: Props) {
    const Loaded = component ?? use(start());
    return <Loaded {...props} />;
  }
  return Object.assign(Lazy, {
    async preload() {
      if (hasFailed) loading = undefined;
      hasFailed = false;
      await start().catch(() => {});
    },
  });
}

/** Loads a view that the person can open from the one that calls this, right after that was drawn. */
export function usePreload({ preload }: Pick<LazyComponent<never>, "preload">, isWanted = true): void {
  useEffect(() => {
    if (isWanted) void preload();
  }, [preload, isWanted]);
}
