import { digestOf } from "./digest";

/** The same id for the same text, whenever it is asked for. */
export function uuidFrom(text: string): string {
  const hex = digestOf(text);
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-8${hex.slice(12, 15)}-8${hex.slice(15, 18)}-${hex.slice(18, 30)}`;
}
