import { uuidOfDigest } from "@mivo/shared/runtime/protocol/ids";
import { digestOf } from "./digest";

/** The same id for the same text, whenever it is asked for. */
export const uuidFrom = (text: string): string => uuidOfDigest(digestOf(text));
