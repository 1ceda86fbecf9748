import type { Locale } from "../i18n/locales";
import { SIGN_IN_PAGE_MESSAGES } from "../i18n/messages/sign-in-page";
import { escapeHtml } from "../values/escape-html";
import { CALLBACK_PICTURES } from "./callback-pictures";

/** How a sign-in went that the browser comes back from. */
export type CallbackResult =
  | { readonly kind: "done" }
  | { readonly kind: "denied" }
  | { readonly kind: "invalid" }
  /** With the sign-in service's own error code, where it gave one. */
  | { readonly kind: "failed"; readonly code: string | null };

/** How it went where the service answers with an error. */
export const signInRefusal = (
  error: string | null,
): Extract<CallbackResult, { kind: "denied" | "failed" }> =>
  error === "access_denied" ? { kind: "denied" } : { kind: "failed", code: error };

/** The page loads nothing and runs nothing. */
export const SIGN_IN_CALLBACK_CSP =
  "default-src 'none'; img-src data:; style-src 'unsafe-inline'; frame-ancestors 'none'; base-uri 'none'";

const MAX_CODE_CHARACTERS = 64;

const STYLE = `
:root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; }
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: light-dark(#ffffff, #0f0f0f); color: light-dark(#1a1a1a, #f5f5f4); }
main { box-sizing: border-box; width: min(420px, 100vw - 32px); padding: 32px; border: 1px solid light-dark(#e7e7e5, #222222); border-radius: 16px; background: light-dark(#fafafa, #1a1a1a); text-align: center; }
img { display: block; margin: 0 auto 16px; }
h1 { margin: 0 0 8px; font-size: 22px; line-height: 1.3; }
p { margin: 0; color: light-dark(#57534e, #b5b3ad); }
.code { margin-top: 8px; font-size: 14px; overflow-wrap: anywhere; }
a { display: inline-block; margin-top: 24px; padding: 10px 20px; border-radius: 8px; background: #f5a524; color: #0f0f0f; font-weight: 600; text-decoration: none; }
a:hover { background: light-dark(#e49712, #fbbf4d); }
a:focus-visible { outline: 2px solid light-dark(#9a5b00, #f5a524); outline-offset: 2px; }
`;

/** What the browser shows when a sign-in comes back, with a way back to the app where links can lead there. */
export function renderSignInCallbackPage(
  result: CallbackResult,
  locale: Locale,
  returnLink: string | null,
  pictures: typeof CALLBACK_PICTURES = CALLBACK_PICTURES,
): string {
  const text = (key: keyof (typeof SIGN_IN_PAGE_MESSAGES)["en"]) =>
    escapeHtml(SIGN_IN_PAGE_MESSAGES[locale][key]);
  const isDone = result.kind === "done";
  const picture = isDone ? pictures.done : pictures.error;
  const description = text(isDone ? "common.mascot.laptop" : "common.mascot.errorMark");
  // Anybody can make a link to this page; only a real end of a sign-in leads on.
  const link = result.kind === "invalid" || returnLink === null ? null : escapeHtml(returnLink);
  const code = result.kind === "failed" && escapeHtml((result.code ?? "").slice(0, MAX_CODE_CHARACTERS));
  return `<!doctype html>
<html lang="${locale}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
${link ? `<meta http-equiv="refresh" content="0; url=${link}">` : ""}
<title>${text("app.name")}</title>
<style>${STYLE}</style>
</head>
<body>
<main>
<img src="${picture}" width="160" height="160" alt="${description}">
<h1>${text(isDone ? "signIn.callback.done.title" : "signIn.callback.error.title")}</h1>
<p>${text(`signIn.callback.${result.kind}.body`)}</p>
${code ? `<p class="code">${text("signIn.callback.codeLabel")}: ${code}</p>` : ""}
${link ? `<a href="${link}">${text("signIn.callback.openMivo")}</a>` : ""}
</main>
</body>
</html>
`;
}
