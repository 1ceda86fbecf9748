/**
 * Calls between the two worlds of one document, the page's and the bridge's. They share no values, only
 * nodes: each side dispatches events on a node that nobody else can reach, and the browser clones what an
 * event carries. Dispatching is synchronous, and so are the calls.
 */
interface Crossing {
  /** Offers an object of functions and plain values to the other side, which calls `onOffer`. */
  offer(name: string, api: Readonly<Record<string, unknown>>): void;
}

type OnOffer = (name: string, api: Readonly<Record<string, unknown>>) => void;

/** Values cross as clones; functions, promises and errors as what the other side makes into its own. */
type Crossed =
  | { readonly kind: "value"; readonly value: unknown }
  | { readonly kind: "function" | "promise"; readonly id: number }
  | { readonly kind: "error"; readonly name: string; readonly message: string };

type Message =
  | { readonly do: "offer"; readonly name: string; readonly members: readonly (readonly [string, Crossed])[] }
  | { readonly do: "call"; readonly id: number; readonly args: readonly Crossed[] }
  | { readonly do: "return"; readonly result: Crossed }
  | { readonly do: "settle"; readonly id: number; readonly fulfilled: boolean; readonly result: Crossed }
  | { readonly do: "release"; readonly id: number };

type Callable = (...args: unknown[]) => unknown;

const UNCLONEABLE: Crossed = {
  kind: "error",
  name: "DataCloneError",
  message: "This value cannot go between the page and its bridge",
};

export function createCrossing(line: Element, here: string, there: string, onOffer: OnOffer): Crossing {
  const functions = new Map<number, Callable>();
  const promises = new Map<number, { resolve: (value: unknown) => void; reject: (error: unknown) => void }>();
  let lastId = 0;
  let returned: Crossed | null = null;

  const post = (message: Message) => line.dispatchEvent(new CustomEvent(there, { detail: message }));

  /** Once this side forgets a function of the other side, the other side may forget it too. */
  const forgotten = new FinalizationRegistry<number>((id) => post({ do: "release", id }));

  const send = (value: unknown): Crossed => {
    if (typeof value === "function") {
      lastId += 1;
      functions.set(lastId, value as Callable);
      return { kind: "function", id: lastId };
    }
    if (value instanceof Promise) {
      lastId += 1;
      const id = lastId;
      const settle = (fulfilled: boolean) => (result: unknown) =>
        post({ do: "settle", id, fulfilled, result: send(result) });
      value.then(settle(true), settle(false));
      return { kind: "promise", id };
    }
    if (value instanceof Error) return { kind: "error", name: value.name, message: value.message };
    return { kind: "value", value };
  };

  const receive = (crossed: Crossed): unknown => {
    switch (crossed.kind) {
      case "value":
        return crossed.value;
      case "error":
        return Object.assign(new Error(crossed.message), { name: crossed.name });
      case "promise":
        return new Promise((resolve, reject) => promises.set(crossed.id, { resolve, reject }));
      case "function": {
        const remote = (...args: unknown[]) => call(crossed.id, args);
        forgotten.register(remote, crossed.id);
        return remote;
      }
    }
  };

  const call = (id: number, args: readonly unknown[]): unknown => {
    const outer = returned;
    returned = null;
    post({ do: "call", id, args: args.map(send) });
    // Nothing came back when the arguments could not be cloned.
    const result = receive(returned ?? UNCLONEABLE);
    returned = outer;
    if (result instanceof Error) throw result;
    return result;
  };

  const run = (id: number, args: readonly Crossed[]): Crossed => {
    try {
      return send(functions.get(id)?.(...args.map(receive)));
    } catch (error) {
      return send(error instanceof Error ? error : new Error(String(error)));
    }
  };

  line.addEventListener(here, (event) => {
    const message = (event as CustomEvent<Message | null>).detail;
    switch (message?.do) {
      case "offer":
        onOffer(
          message.name,
          Object.fromEntries(message.members.map(([key, value]) => [key, receive(value)])),
        );
        break;
      case "call":
        post({ do: "return", result: run(message.id, message.args) });
        break;
      case "return":
        returned = message.result;
        break;
      case "settle": {
        const promise = promises.get(message.id);
        promises.delete(message.id);
        if (message.fulfilled) promise?.resolve(receive(message.result));
        else promise?.reject(receive(message.result));
        break;
      }
      case "release":
        functions.delete(message.id);
        break;
    }
  });

  return {
    offer(name, api) {
      post({ do: "offer", name, members: Object.entries(api).map(([key, value]) => [key, send(value)]) });
    },
  };
}

/** The event by which the bridge's world hands the page's world the node that both will use. */
export const HANDSHAKE = "mivo-handshake";
