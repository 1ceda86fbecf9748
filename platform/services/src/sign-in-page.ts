/*
 * Builds complete HTML documents as strings, with the styles inline so that a page needs no second
 * request. `page` is the common frame, and `signInPage` fills it with a form whose fields match
 * what the sign-in service parses. Nothing here keeps state; the caller supplies the providers and
 * the previous user.
 */
import { SIGN_IN_PROVIDER_NAMES, type SignInProvider } from "@mivo/shared/account/contract";
import { escapeHtml } from "@mivo/shared/values/escape-html";
import type { User } from "./state";

const STYLE = `
:root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; }
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: light-dark(#f6f5f2, #1b1b1d); }
main { box-sizing: border-box; width: min(24rem, 92vw); padding: 2rem; border-radius: 1rem;
  background: light-dark(#fff, #28282b); box-shadow: 0 1px 3px #0003; }
h1 { margin: 0 0 .25rem; font-size: 1.375rem; }
p { margin: 0 0 1.25rem; color: light-dark(#5c5a55, #b5b3ad); font-size: .875rem; }
label { display: block; margin-bottom: 1rem; font-size: .875rem; font-weight: 600; }
input { box-sizing: border-box; width: 100%; margin-top: .25rem; padding: .625rem .75rem; font: inherit; font-weight: 400;
  border: 1px solid light-dark(#c9c6bf, #55555a); border-radius: .5rem; background: transparent; }
.code { font: 600 1.75rem ui-monospace, monospace; color: inherit; }
button { width: 100%; margin-top: .5rem; padding: .625rem; font: inherit; font-weight: 600; cursor: pointer;
  border: 1px solid light-dark(#c9c6bf, #55555a); border-radius: .5rem; background: transparent; color: inherit; }
button:hover { background: light-dark(#f1efea, #343438); }
button.quiet { border-color: transparent; font-weight: 400; }
:focus-visible { outline: 2px solid #3b6fd9; outline-offset: 2px; }
`;

/**
 * Title and body are inserted as they are, so callers pass finished HTML and escape plain values
 * first, as `signInPage` does with name and address.
 */
export const page = (title: string, body: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>${STYLE}</style>
<main><h1>${title}</h1>${body}</main>
</html>
`;

interface SignInPageOptions {
  /**
   * Gives one button each, in this order.
   */
  readonly providers: readonly SignInProvider[];
  /** Who signed in last here, to be offered again. */
  readonly last: User | undefined;
}

/**
 * The clicked button supplies `provider`, so one form serves all choices. Cancel sends an empty
 * value, and `formnovalidate` lets it go even when the required fields are blank. Without a
 * previous user, sample values fill the fields.
 */
export const signInPage = ({ providers, last }: SignInPageOptions) =>
  page(
    "Sign in to Mivo",
    `<p>These are Mivo’s services on your own computer: any name and address will do, and nothing is sent
anywhere. Microsoft accounts confirm their address with a code the first time.</p>
<form method="post">
<label>Name <input name="name" required maxlength="256" autocomplete="name" value="${escapeHtml(last?.name ?? "Ada Lovelace")}"></label>
<label>E-mail <input name="email" type="email" required autocomplete="email" value="${escapeHtml(last?.email ?? "ada@example.com")}"></label>
${providers
  .map(
    (provider) =>
      `<button name="provider" value="${provider}">Continue with ${SIGN_IN_PROVIDER_NAMES[provider]}</button>`,
  )
  .join("\n")}
<button class="quiet" name="provider" value="" formnovalidate>Cancel</button>
</form>`,
  );
