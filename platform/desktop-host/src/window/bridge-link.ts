import type { HostFrame } from "../../../../src/main/host";
import { ignoreGone, type Session } from "../browser/connection";
import {
  BRIDGE_BINDING,
  BRIDGE_WORLD,
  type BridgeNotice,
  type FromBridge,
  type ToBridge,
} from "./bridge-messages";
import type { Frames } from "./frames";
import { fromText, toText } from "./values";

/** The line between the main process and the bridge script of the document that a page shows. */
interface BridgeLink {
  /** What finds no bridge script, because the page is between two documents, is lost. */
  tell(message: ToBridge): void;
  /** A value of the script's world, as a handle for further commands. */
  evaluate(expression: string): Promise<string | undefined>;
}

interface World {
  readonly contextId: number;
  readonly uniqueId: string;
  readonly frameId: string;
}

export function linkBridge(
  session: Session,
  frames: Frames,
  request: (sender: HostFrame | null, channel: string, payload: unknown) => Promise<unknown>,
  onNotice: (notice: BridgeNotice) => void,
  onStart: () => void,
): BridgeLink {
  /** The bridge's world in the main frame. Requests and answers of an older one are void. */
  let world: World | null = null;

  const tell = (message: ToBridge) => {
    if (!world) return;
    session
      .send("Runtime.callFunctionOn", {
        uniqueContextId: world.uniqueId,
        functionDeclaration: "function (text) { hear(text); }",
        arguments: [{ value: toText(message) }],
        silent: true,
      })
      .catch(ignoreGone);
  };

  const serve = async (from: World, id: number, channel: string, payload: unknown) => {
    let reply: ToBridge;
    try {
      const value = await request(frames.snapshot(from.frameId), channel, payload);
      toText(value);
      reply = ["answer", id, value];
    } catch (error) {
      reply = ["failure", id, error instanceof Error ? error.message : String(error)];
    }
    if (world === from) tell(reply);
  };

  session.on("Runtime.executionContextCreated", ({ context: { id, uniqueId, name, auxData } }) => {
    const isMainFrame = frames.snapshot(auxData.frameId)?.parent === null;
    if (name !== BRIDGE_WORLD || auxData.isDefault || !isMainFrame) return;
    world = { contextId: id, uniqueId, frameId: auxData.frameId };
    onStart();
  });
  session.on("Runtime.executionContextsCleared", () => {
    world = null;
  });
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
    if (world?.contextId === executionContextId) world = null;
  });
  session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    if (name !== BRIDGE_BINDING || world?.contextId !== executionContextId) return;
    const message = fromText(payload) as FromBridge;
    if (message[0] === "request") void serve(world, message[1], message[2], message[3]);
    else onNotice(message);
  });

  return {
    tell,
    async evaluate(expression) {
      const uniqueContextId = world?.uniqueId;
      if (!uniqueContextId) return undefined;
      return (await session.send("Runtime.evaluate", { expression, uniqueContextId })).result.objectId;
    },
  };
}
