import { digestOf } from "@mivo/node/digest";
import { uuidOfDigest } from "@mivo/shared/runtime/protocol/ids";

/** The same id for the same text, whenever it is asked for. */
export const uuidFrom = (text: string): string => uuidOfDigest(digestOf(text));
