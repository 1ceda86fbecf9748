import type { EngineId } from "@mivo/shared/records/product-fields";
import type { SignInEnd } from "@mivo/shared/report/breadcrumbs";
import { engineHash } from "../../router/hashes";
import { navigate } from "../../router/router";
import { toastEngineSignInFailed } from "./sign-in-ends";

// A notice outlives the screen that it came from. Its "Try again" leads back to the page of the AI app, where the
// sign-in begins that belongs to the person's account.

const starts = new Map<EngineId, () => void>();

/** The page of an AI app says how its sign-in begins, until the returned function is called. */
export function registerSignInFocus(engine: EngineId, start: () => void): () => void {
  starts.set(engine, start);
  return () => {
    if (starts.get(engine) === start) starts.delete(engine);
  };
}

/** Begins the sign-in on the app's page; false where that page is not open. */
export function focusSignIn(engine: EngineId): boolean {
  const start = starts.get(engine);
  start?.();
  return start !== undefined;
}

/** The same, and otherwise goes there and offers it. */
export function openEngineSignIn(engine: EngineId, end?: SignInEnd): void {
  if (focusSignIn(engine)) return;
  navigate(engineHash(engine));
  toastEngineSignInFailed(engine, () => openEngineSignIn(engine, end), end);
}
