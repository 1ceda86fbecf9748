import { SIGN_IN_PAGE_MESSAGES } from "@mivo/shared/i18n/messages/sign-in-page";
import { textLocaleFor } from "../account/person-side";
import type { SignInReturn } from "./sign-ins";

const STYLE =
  "body{font:1rem/1.5 system-ui;color-scheme:light dark;display:grid;place-content:center;min-height:90vh;text-align:center}";

/** What the browser shows when it comes back from a sign-in. */
export function returnPage({ result, app }: SignInReturn, systemLocale: string | null): string {
  const locale = textLocaleFor(systemLocale);
  const texts = SIGN_IN_PAGE_MESSAGES[locale];
  const link = app && `${app}://return?to=connector`;
  const title = texts[result === "done" ? "signIn.callback.done.title" : "signIn.callback.error.title"];
  return `<!doctype html>
<html lang="${locale}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
${link ? `<meta http-equiv="refresh" content="0; url=${link}">` : ""}
<title>${texts["app.name"]}</title>
<style>${STYLE}</style>
<h1>${title}</h1>
<p>${texts[`signIn.callback.${result}.body`]}</p>
${link ? `<a href="${link}">${texts["signIn.callback.openMivo"]}</a>` : ""}
</html>
`;
}
