/*
 * Sends the page's connector questions out and brings each answer down to a checked value or null.
 * Store, sign-in and registry calls go through the runtime caller and end in `ask`, which parses
 * the reply, decides what is reported and lets a caller turn a refusal into a value. Sign-ins go
 * over the bridge instead when the local host feature is off, and the catalog goes through a
 * marketplace caller built on the bridge. Clipboard requests are separate from the factory: they
 * need no caller, share `askClipboard`, and answer false where the bridge cannot take them.
 */
import { connectorRequests } from "@mivo/shared/bridge/requests/connectors";
import type { ConnectorClipboardReply, ConnectorClipboardRequest } from "@mivo/shared/connectors/credentials";
import {
  CONNECTOR_LOCAL_REGISTRY_MIN_API,
  type ConnectorAuthorization,
  ConnectorAuthorizationSchema,
  type RegistryPage,
} from "@mivo/shared/connectors/registry";
import {
  CONNECTOR_STORE_REPLIES,
  ConnectorReturnSchemeSchema,
  type ConnectorSignInRequest,
  type ConnectorSignInState,
  ConnectorSignInStateSchema,
  type ConnectorStoreReply,
  type ConnectorStoreRequest,
} from "@mivo/shared/connectors/store";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { isAbortError, isOfflineError, refusalOf } from "@mivo/shared/runtime/calling/call-failure";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { connectorTools } from "@mivo/shared/runtime/protocol/tools/connectors";
import type { z } from "zod";
import { askBridge, bridgeOf, featureOff } from "../device/bridge";
import { createMarketplaceCaller } from "../marketplace/caller";

/** From this level on a sign-in leads back to the application by itself. */
const CONNECTOR_RETURN_SCHEME_MIN_API = 135;

/** The service only lets programs in that it knows. */
export interface RefusedSignIn {
  readonly state: "refused";
  readonly reason: "public_client_unsupported";
}

/**
 * Both the code and the reason in the details have to match. An `invalid_state` with another
 * reason gives null, so the sign-in then looks like any other failure.
 */
export function publicClientRefusal({ code, details }: RuntimeErrorData): RefusedSignIn | null {
  const reason = "public_client_unsupported";
  return code === "invalid_state" && details?.reason === reason ? { state: "refused", reason } : null;
}

/** Whether a refusal is no fault, or was reported where it arose. */
export const isQuietConnectorError = ({ code, details }: RuntimeErrorData): boolean =>
  details?.reported === true ||
  (code === "invalid_state" && details?.quiet === true) ||
  code === "runtime_unreachable" ||
  code === "out_of_resources";

/** What went wrong may quote a key: only the fact is reported. */
const reportFailure = (message: string) =>
  reportHandledError(new Error("Connector request failed"), { site: "connectors.request", message });

type StoreKind = ConnectorStoreRequest["kind"];
/**
 * Picks the member of the request union with this kind, so that `request` below can tie the type
 * of its reply to the kind it was given.
 */
type StoreRequest<Kind> = Extract<ConnectorStoreRequest, { readonly kind: Kind }>;

/**
 * Goes with each runtime call made here, since `ask` decides for itself which refusals are worth a
 * report.
 */
const UNREPORTED = { deferRefusalReport: true };
const nothing = () => null;

/** What the page asks about connectors. Whatever fails gives null; faults are reported. */
export function createConnectorRequests(caller: RuntimeCaller, api: number) {
  // `Refused` stays null unless a caller passes `onRefusal`, so callers that tell no refusals
  // apart need not handle such a value. The label names the request in reports, and its prefix
  // also decides how refusals are treated.
  async function ask<Shape extends z.ZodType, Refused = null>(
    asked: Promise<RuntimeCallResult<{ readonly result?: unknown }>>,
    shape: Shape,
    label: string,
    onRefusal: (refusal: RuntimeErrorData) => Refused | null = nothing,
  ): Promise<z.infer<Shape> | Refused | null> {
    const answer = await asked;
    // A reply that does not fit the shape becomes null like a failure, but without a report.
    if (answer.ok) return shape.safeParse(answer.data.result).data ?? null;
    const refusal = refusalOf(answer.cause);
    const isSignIn = label.startsWith("connector_sign_in.");
    // With a refusal, a report is made just for sign-ins, and not for the quiet ones. Without one,
    // everything but an unreachable runtime is a fault. So a refused `connector_store.…` call is
    // silent, while the same call failing with no refusal is reported.
    const isFault = refusal
      ? isSignIn && !isQuietConnectorError(refusal)
      : answer.error.code !== "runtime_unreachable";
    if (isFault) reportFailure(label);
    return refusal ? onRefusal(refusal) : null;
  }

  const { connector_store, connector_sign_in, connector_registry } = connectorTools.runtime_admin;

  /** For a page that is away from the Runtime's computer. */
  async function signInThere(request: ConnectorSignInRequest): Promise<ConnectorSignInState | null> {
    try {
      // Where the bridge or its sign-in method is absent, `undefined` goes into the parse; what
      // the schema does not accept comes out as null.
      return ConnectorSignInStateSchema.safeParse(await bridgeOf()?.connectorSignIn?.(request)).data ?? null;
    } catch (failure) {
      // Being offline or having been aborted is an ordinary end of a request and gives null with
      // no report. The label is built as in `signIn`, so both ways of signing in report under the
      // same name.
      if (!isOfflineError(failure) && !isAbortError(failure))
        reportFailure(`connector_sign_in.${request.kind}`);
      return null;
    }
  }

  return {
    // The kind picks the schema that the reply is checked against. The casts are there because the
    // compiler cannot follow that link through the lookup.
    request: <Kind extends StoreKind>(
      connector: StoreRequest<Kind>,
    ): Promise<ConnectorStoreReply<Kind> | null> =>
      ask(
        caller.call(connector_store, { connector }, UNREPORTED),
        CONNECTOR_STORE_REPLIES[connector.kind as Kind],
        `connector_store.${connector.kind}`,
      ) as Promise<ConnectorStoreReply<Kind> | null>,

    async signIn(request: ConnectorSignInRequest): Promise<ConnectorSignInState | RefusedSignIn | null> {
      // Decided before anything else, so a sign-in over the bridge gets neither the return scheme
      // nor the refusal handling below and can never give `refused`.
      if (featureOff("localHost")) return signInThere(request);
      const isStart = request.kind === "start";
      // The scheme is looked up for a start alone, and from level 135 on: at 134 this is false.
      // False or undefined fails the parse unless the schema takes it, and then `app` is left out
      // of the request altogether.
      const scheme = isStart && api >= CONNECTOR_RETURN_SCHEME_MIN_API && bridgeOf()?.connectorReturnScheme;
      const app = ConnectorReturnSchemeSchema.safeParse(scheme).data;
      // Only a start can come back as `refused`; the other kinds give null for the same refusal.
      return ask(
        caller.call(connector_sign_in, { sign_in: { ...request, ...(app && { app }) } }, UNREPORTED),
        ConnectorSignInStateSchema,
        `connector_sign_in.${request.kind}`,
        isStart ? publicClientRefusal : nothing,
      );
    },

    /** Whether the service at an address wants a sign-in. */
    async authorizationOf(prepare_address: string): Promise<ConnectorAuthorization["authorization"] | null> {
      const request = { prepare_address, authorization_result: true } as const;
      const asked = caller.call(connector_registry, request, UNREPORTED);
      const found = await ask(asked, ConnectorAuthorizationSchema, "connector_registry.prepare");
      // Null here means that the question got no usable answer, which is not the same as an answer
      // that no sign-in is wanted.
      return found?.authorization ?? null;
    },

    /** The catalog of connectors. */
    directory: {
      async page(query: string, cursor: string | null): Promise<RegistryPage | null> {
        // An empty query and a null cursor are left out rather than sent, so the first page
        // without a search carries neither field.
        const reply = await catalog()?.connectors({
          ...(query !== "" && { query }),
          ...(cursor !== null && { cursor }),
          ...(api >= CONNECTOR_LOCAL_REGISTRY_MIN_API && { local: true }),
        });
        return reply?.ok ? reply.value : null;
      },
      async avatar(registryId: string): Promise<string | null> {
        const reply = await catalog()?.connectorAvatar(registryId);
        return reply?.ok ? reply.value.avatar : null;
      },
    },
  };
}

/**
 * Made anew for each request, so it uses the bridge as it is at that moment. Without a bridge the
 * result is falsy, and the optional calls above then give null.
 */
function catalog() {
  const bridge = bridgeOf();
  return bridge && createMarketplaceCaller(bridge);
}

/** Asks the main process for something that has to do with a secret in the clipboard. */
async function askClipboard(request: ConnectorClipboardRequest): Promise<ConnectorClipboardReply> {
  const bridge = bridgeOf();
  // False stands for "not done" as well as for "could not be asked", so callers need no case of
  // their own for a missing bridge.
  if (!bridge?.connectorClipboard) return false;
  try {
    return await askBridge(bridge, connectorRequests.connectorClipboard, request);
  } catch {
    // What went wrong may quote the secret.
    const report = new Error("Native connector clipboard request failed");
    // A fresh error with a fixed text is reported; the caught one is not even bound to a name, so
    // nothing of it can slip into the report.
    reportHandledError(report, { site: "connectors.clipboard.native" });
    return false;
  }
}

/** Whether the main process did what it was asked with the secret in the clipboard. */
export const runConnectorClipboard = async (request: ConnectorClipboardRequest): Promise<boolean> =>
  (await askClipboard(request)) === true;

/** What is known of a connector that the main process has stored. */
export interface StoredConnector {
  readonly id: string;
  readonly definition: { readonly name: string };
}

export async function saveConnectorFromClipboard(
  request: Extract<ConnectorClipboardRequest, { readonly kind: "save" }>,
  name: string,
): Promise<StoredConnector | null> {
  // The receipt asks for an object with the new id in place of a plain yes. A boolean reply
  // therefore gives null, even when it is true. The name is the caller's own, as the reply is read
  // for its id alone.
  const reply = await askClipboard({ ...request, receipt: true });
  return typeof reply === "object" ? { id: reply.id, definition: { name } } : null;
}
