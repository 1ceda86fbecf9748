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
