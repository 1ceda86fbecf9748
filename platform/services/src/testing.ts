import { Refusal, type Route, readRequest, type ServiceReply } from "./http";

export const formPost = (fields: Record<string, string>) => ({
  method: "POST",
  body: new URLSearchParams(fields),
});

/** Goes from address to address as a browser does, until one lies outside the services. */
export function openBrowser(origin: string) {
  const cookies = new Map<string, string>();
  return async function visit(address: string, init?: RequestInit) {
    let url = new URL(address, origin);
    let next = init;
    while (url.origin === origin) {
      const cookie = [...cookies].map(([name, value]) => `${name}=${value}`).join("; ");
      const response = await fetch(url, { ...next, redirect: "manual", headers: { cookie } });
      for (const header of response.headers.getSetCookie()) {
        const [, name = "", value = ""] = header.match(/^([^=]+)=([^;]*)/) ?? [];
        if (value) cookies.set(name, value);
        else cookies.delete(name);
      }
      const location = response.headers.get("location");
      if (!location) return { url, text: await response.text() };
      url = new URL(location, url);
      next = undefined;
    }
    return { url, text: "" };
  };
}

const hiddenFields = (page: string): Record<string, string> =>
  Object.fromEntries(
    [...page.matchAll(/<input type="hidden" name="(\w+)" value="([^"]*)"/g)].map(
      ([, name = "", value = ""]) => [name, value],
    ),
  );

/** Has Ada confirm the code of a device, or decline it. Gives the last page that she sees. */
export async function confirmCode(origin: string, address: string, agrees = true): Promise<string> {
  const visit = openBrowser(origin);
  const asked = await visit(address);
  // The code stands in the address, and the page sends it by itself.
  const shown = await visit("/oidc/device", formPost(hiddenFields(asked.text)));
  if (!shown.text.includes("Does Mivo show this code")) throw new Error(shown.text);
  const answer = { ...hiddenFields(shown.text), ...(!agrees && { abort: "yes" }) };
  const answered = await visit("/oidc/device", formPost(answer));
  if (!agrees) return answered.text;
  const ada = formPost({ provider: "github", email: "ada@example.com", name: "Ada Lovelace" });
  return (await visit(answered.url.href, ada)).text;
}

/** Answers a request as the server does, without a connection. */
export async function answerLocally(
  routes: readonly Route[],
  url: URL,
  { method = "GET", body }: RequestInit,
): Promise<Response> {
  const route = routes.find(
    ({ path, ...one }) =>
      one.method === method && (typeof path === "string" ? path === url.pathname : path.test(url.pathname)),
  );
  const message = { method, url: url.href, headers: {}, [Symbol.asyncIterator]: () => chunks() };
  async function* chunks() {
    yield Buffer.from(String(body ?? ""));
  }
  let reply: ServiceReply;
  try {
    reply = (await route?.handle(readRequest(message as never, url.origin))) ?? { status: 404 };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    reply = error.reply;
  }
  const content = reply.body instanceof Uint8Array ? new Uint8Array(reply.body) : JSON.stringify(reply.body);
  return new Response(content, { status: reply.status ?? 200, headers: reply.headers ?? {} });
}
