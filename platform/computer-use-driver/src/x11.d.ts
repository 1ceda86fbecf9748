declare module "x11" {
  import type { EventEmitter } from "node:events";

  /** Requests are methods by their protocol names; those with an answer take a callback last. */
  interface XClient extends EventEmitter {
    AllocID(): number;
    terminate(): void;
    require(extension: string, callback: (error: Error | null, extension: never) => void): void;
  }

  interface XDisplay {
    readonly client: XClient;
    readonly min_keycode: number;
    readonly max_keycode: number;
    readonly screen: readonly {
      readonly root: number;
      readonly pixel_width: number;
      readonly pixel_height: number;
    }[];
  }

  const x11: {
    createClient(callback: (error: Error | null, display: XDisplay) => void): EventEmitter;
    readonly eventMask: Readonly<Record<string, number>>;
    readonly keySyms: Readonly<Record<string, { readonly code: number }>>;
  };
  export default x11;
}
