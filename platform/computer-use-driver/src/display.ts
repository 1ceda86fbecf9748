import { createSerialQueue } from "@mivo/shared/values/serial-queue";
import x11 from "x11";

interface Property {
  readonly type: number;
  readonly data: Buffer;
}

/** The requests that are answered, with their answers. */
interface Answers {
  readonly InternAtom: number;
  readonly GetProperty: Property;
  readonly QueryTree: { readonly parent: number; readonly children: readonly number[] };
  readonly GetWindowAttributes: { readonly mapState: number; readonly klass: number };
  readonly GetGeometry: Size & {
    readonly xPos: number;
    readonly yPos: number;
    readonly borderWidth: number;
    readonly depth: number;
  };
  /** `child`: what lies at the place and takes clicks, or 0. */
  readonly TranslateCoordinates: { readonly destX: number; readonly destY: number; readonly child: number };
  readonly GetImage: { readonly data: Buffer };
  readonly QueryPointer: { readonly rootX: number; readonly rootY: number; readonly child: number };
  readonly GetKeyboardMapping: number[][];
  readonly GetSelectionOwner: number;
  readonly GetInputFocus: { readonly focus: number };
}

/** What the X server tells by itself, as far as it is read here. */
export interface XEvent {
  readonly name: string;
  readonly time: number;
  readonly selection: number;
  readonly target: number;
  readonly property: number;
  readonly requestor: number;
  readonly wid: number;
  readonly atom: number;
  readonly state: number;
}

interface Keyboard {
  readonly lockedMods: number;
  readonly lockedGroup: number;
}

interface Extensions {
  readonly res: {
    readonly ClientIdMask: { readonly LocalClientPID: number };
    QueryClientIds(
      wanted: readonly { readonly client: number; readonly mask: number }[],
      callback: (error: Error | null, ids: readonly { readonly value: readonly number[] }[]) => void,
    ): void;
  };
  readonly xtest: {
    readonly KeyPress: number;
    readonly KeyRelease: number;
    readonly ButtonPress: number;
    readonly ButtonRelease: number;
    readonly MotionNotify: number;
    FakeInput(type: number, detail: number, time: number, root: number, x: number, y: number): void;
  };
  readonly xkb: {
    readonly UseCoreKbd: number;
    GetState(device: number, callback: (error: Error | null, state: Keyboard) => void): void;
    LatchLockState(device: number, ...state: readonly (number | boolean)[]): void;
  };
  readonly composite: {
    readonly Redirect: { readonly Automatic: number };
    RedirectWindow(window: number, update: number): void;
    UnredirectWindow(window: number, update: number): void;
    NameWindowPixmap(window: number, pixmap: number): void;
  };
  readonly shape: {
    readonly Op: { readonly Set: number };
    readonly Kind: { readonly Bounding: number; readonly Input: number };
    GetRectangles(
      window: number,
      kind: number,
      callback: (error: Error | null, shape: { readonly rectangles: readonly Rectangle[] }) => void,
    ): void;
    Rectangles(
      op: number,
      kind: number,
      window: number,
      x: number,
      y: number,
      rows: readonly number[][],
    ): void;
  };
}

type Rectangle = readonly [x: number, y: number, width: number, height: number];

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Box extends Size {
  readonly x: number;
  readonly y: number;
}

type Requests = Readonly<Record<string, (...args: readonly unknown[]) => void>>;

/** The connection to the X server of the person's screen. */
export async function openDisplay(gone: () => void) {
  const display = await connect();
  const { client } = display;
  const [screen] = display.screen;
  if (!screen) throw new Error("The display has no screen");
  const { root } = screen;
  client.removeAllListeners("error");
  // A window may close at any moment, and requests about it fail then.
  client.on("error", () => {});
  // Answers that are waited for never come.
  client.on("end", gone);
  const requests = client as unknown as Requests;

  const ask = <Name extends keyof Answers>(name: Name, ...args: readonly unknown[]): Promise<Answers[Name]> =>
    new Promise((resolve, reject) => {
      requests[name]?.(...args, (error: Error | null, answer: Answers[Name]) =>
        error ? reject(error) : resolve(answer),
      );
    });
  const extension = <Name extends keyof Extensions>(name: Name): Promise<Extensions[Name]> =>
    new Promise((resolve, reject) => {
      client.require(name, (error, found) => (error ? reject(error) : resolve(found)));
    });

  const atoms = new Map<string, number>();
  async function atom(name: string): Promise<number> {
    const known = atoms.get(name) ?? (await ask("InternAtom", false, name));
    atoms.set(name, known);
    return known;
  }

  async function property(window: number, name: string): Promise<Buffer | null> {
    const found = await ask("GetProperty", 0, window, await atom(name), 0, 0, 1 << 20).catch(() => null);
    return found?.type ? found.data : null;
  }

  const inTurn = createSerialQueue();

  return {
    root,
    size: { width: screen.pixel_width, height: screen.pixel_height } satisfies Size,
    keycodes: { first: display.min_keycode, last: display.max_keycode },
    ask,
    extension,
    atom,
    property,
    /** Sends a request that is not answered. */
    tell: (name: string, ...args: readonly unknown[]): void => requests[name]?.(...args),
    /** Completes once the server has come to everything that was sent. */
    settled: async (): Promise<void> => void (await ask("GetInputFocus")),
    /** Meanwhile the server serves nobody else: what is looked up still holds when it is acted upon. */
    alone: <Result>(work: () => Promise<Result>): Promise<Result> =>
      inTurn(async () => {
        requests.GrabServer?.();
        try {
          return await work();
        } finally {
          requests.UngrabServer?.();
        }
      }),
    newId: (): number => client.AllocID(),
    onEvent(listener: (event: XEvent) => void): () => void {
      client.on("event", listener);
      return () => void client.removeListener("event", listener);
    },
    close(): void {
      client.removeListener("end", gone);
      client.terminate();
    },
  };
}
export type Display = Awaited<ReturnType<typeof openDisplay>>;

const connect = () =>
  new Promise<Parameters<Parameters<typeof x11.createClient>[0]>[1]>((resolve, reject) => {
    x11.createClient((error, display) => (error ? reject(error) : resolve(display))).on("error", reject);
  });
