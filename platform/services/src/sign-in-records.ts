import type { Adapter, AdapterFactory, AdapterPayload } from "oidc-provider";
import type { State } from "./state";

/** Every desktop build has a client id of this form; all are the same public client. */
const CLIENT_ID = /^[\da-z]{21}$/;

const desktopClient = (client_id: string): AdapterPayload => ({
  client_id,
  client_name: "Mivo",
  application_type: "native",
  token_endpoint_auth_method: "none",
  grant_types: ["authorization_code", "refresh_token"],
  response_types: ["code"],
  // For native applications any port counts as the same address.
  redirect_uris: ["http://127.0.0.1/callback"],
  id_token_signed_response_alg: "ES384",
});

/** A Runtime signs in at the relay with a code that the person confirms in the browser. */
const runtimeClient: AdapterPayload = {
  client_id: "mivo-runtime",
  client_name: "Mivo on your computer",
  application_type: "native",
  token_endpoint_auth_method: "none",
  grant_types: ["urn:ietf:params:oauth:grant-type:device_code"],
  response_types: [],
  redirect_uris: [],
  id_token_signed_response_alg: "ES384",
};

/** Keeps the sign-in's sessions, grants and tokens in the services' state. */
export function createSignInRecords(state: State): AdapterFactory {
  const { records } = state;
  const read = (key: string): AdapterPayload | undefined => {
    const record = records[key];
    return record && (record.expiresAt === null || record.expiresAt > Date.now())
      ? record.payload
      : undefined;
  };
  const findBy = (model: string, field: "uid" | "userCode", value: string) =>
    Object.keys(records)
      .filter((key) => key.startsWith(`${model}:`))
      .map(read)
      .find((payload) => payload?.[field] === value);

  const change = (key: string, payload: AdapterPayload) => {
    const record = records[key];
    if (record) records[key] = { ...record, payload: { ...record.payload, ...payload } };
  };
  const now = () => Math.floor(Date.now() / 1000);

  /**
   * A refresh token is used up once its successor is used. Until then it is good for another one: Mivo may have
   * ended before it could save the first, and the person is to stay signed in.
   */
  const useRefreshToken = (used: string) => {
    const { grantId } = records[used]?.payload ?? {};
    for (const [key, { payload }] of Object.entries(records)) {
      if (key === used || payload.kind !== "RefreshToken" || payload.grantId !== grantId) continue;
      if (payload.isUsed) change(key, { consumed: now() });
      else delete records[key];
    }
    change(used, { isUsed: true });
  };

  return (model): Adapter => ({
    async upsert(id, payload, expiresIn) {
      const expiresAt = expiresIn ? Date.now() + expiresIn * 1000 : null;
      records[`${model}:${id}`] = { payload, expiresAt };
      state.save();
    },
    async find(id) {
      if (model === "Client") {
        if (id === runtimeClient.client_id) return runtimeClient;
        return CLIENT_ID.test(id) ? desktopClient(id) : undefined;
      }
      return read(`${model}:${id}`);
    },
    findByUid: async (uid) => findBy(model, "uid", uid),
    findByUserCode: async (code) => findBy(model, "userCode", code),
    async consume(id) {
      if (model === "RefreshToken") useRefreshToken(`${model}:${id}`);
      else change(`${model}:${id}`, { consumed: now() });
      state.save();
    },
    async destroy(id) {
      delete records[`${model}:${id}`];
      state.save();
    },
    async revokeByGrantId(grantId) {
      for (const [key, { payload }] of Object.entries(records))
        if (payload.grantId === grantId) delete records[key];
      state.save();
    },
  });
}
