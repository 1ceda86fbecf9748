import type { BrowserResource, RunningProgram } from "./window-access";

// Between the module that the application loads and the driver, which is a program of its own: no fault in there ends
// the application. One JSON value a line, both ways.

const METHODS = ["start", "apps", "reset", "tools/list", "tools/call", "session/close"] as const;
export type Method = (typeof METHODS)[number];

export type ToDriver =
  | {
      readonly type: "request";
      readonly id: number;
      readonly method: Method;
      readonly params?: unknown;
      readonly channel?: string | undefined;
    }
  /** Whether a browser may be used. */
  | { readonly type: "decision"; readonly id: number; readonly allowed: boolean };

export type FromDriver =
  | { readonly type: "result"; readonly id: number; readonly result: unknown }
  | { readonly type: "failure"; readonly id: number; readonly message: string }
  | {
      readonly type: "question";
      readonly id: number;
      readonly browser: BrowserResource;
      readonly programs: readonly RunningProgram[];
    };
