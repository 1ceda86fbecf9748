import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import type { SignInProvider } from "@mivo/shared/account/contract";
import type { RuntimePresence } from "@mivo/shared/relay/presence";
import { readSaved } from "./saved-file";

export interface User {
  readonly id: string;
  readonly email: string;
  readonly name: string;
  readonly provider: SignInProvider;
  /** None until the account has been set up. */
  readonly organizationId: string | null;
  /** The address is known to be the person's own. */
  readonly emailConfirmed: boolean;
  readonly telemetry: boolean;
  readonly brainstorm: boolean;
}

/** What the sign-in keeps: sessions, grants, tokens. */
export interface StoredRecord {
  readonly payload: Readonly<Record<string, unknown>>;
  readonly expiresAt: number | null;
}

interface ServiceState {
  readonly users: Record<string, User>;
  /** The Runtimes that are signed in at the relay, by the digests of their tokens. */
  readonly runtimes: Record<string, { readonly userId: string; readonly presence: RuntimePresence }>;
  readonly records: Record<string, StoredRecord>;
  /** Made at the first start: the sign-in's signing keys and the secret of its cookies. */
  secrets: { readonly keys: readonly object[]; readonly cookies: string } | null;
}

/** Everything the services know, in memory and, with a folder, in a file that a restart reads again. */
export function openState(folder?: string) {
  const file = folder && join(folder, "services.json");
  if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });
  const state: ServiceState = {
    users: {},
    runtimes: {},
    records: {},
    secrets: null,
    ...(file && readSaved<ServiceState>(file)),
  };
  /** Written at once: a token that was handed out must be known after a restart. */
  const save = () => {
    const now = Date.now();
    for (const [key, { expiresAt }] of Object.entries(state.records))
      if (expiresAt !== null && expiresAt <= now) delete state.records[key];
    if (file) replaceFileSync(file, JSON.stringify(state), { mode: 0o600 });
  };
  return Object.assign(state, { save });
}

export type State = ReturnType<typeof openState>;
