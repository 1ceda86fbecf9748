// The small page that the browser shows when sign-in comes back, with the name and pictures that Mivo's own
// screens share with it.

const english = {
  "app.name": "Mivo",
  "common.mascot.laptop": "Mivo the one-eyed cat at a laptop",
  "common.mascot.errorMark": "Mivo the one-eyed cat, puzzled, beside a laptop showing a red X",
  "signIn.callback.done.title": "Return to Mivo",
  "signIn.callback.done.body": "Mivo is finishing your sign-in. You can close this tab.",
  "signIn.callback.error.title": "Sign-in didn’t finish",
  "signIn.callback.denied.body": "Access was declined in the browser. Return to Mivo to try again.",
  "signIn.callback.invalid.body": "This sign-in link isn’t valid. Return to Mivo and start sign-in again.",
  "signIn.callback.failed.body": "The sign-in service reported an error. Return to Mivo to try again.",
  "signIn.callback.codeLabel": "Error code",
  "signIn.callback.openMivo": "Open Mivo",
} as const;

/**
 * The denied, invalid and failed texts share the one error title, so each has to read well below
 * "Innloggingen ble ikke fullført" and say what to do next. The product name stays the same in all
 * three languages.
 */
const norwegian: Readonly<Record<keyof typeof english, string>> = {
  "app.name": "Mivo",
  "common.mascot.laptop": "Mivo, den enøyde katten, ved en bærbar PC",
  "common.mascot.errorMark": "Mivo, den enøyde katten, forvirret ved siden av en laptop med et rødt kryss",
  "signIn.callback.done.title": "Gå tilbake til Mivo",
  "signIn.callback.done.body": "Mivo fullfører innloggingen din. Du kan lukke denne fanen.",
  "signIn.callback.error.title": "Innloggingen ble ikke fullført",
  "signIn.callback.denied.body": "Tilgang ble avslått i nettleseren. Gå tilbake til Mivo for å prøve igjen.",
  "signIn.callback.invalid.body":
    "Denne innloggingslenken er ikke gyldig. Gå tilbake til Mivo og start innloggingen på nytt.",
  "signIn.callback.failed.body":
    "Innloggingstjenesten meldte en feil. Gå tilbake til Mivo for å prøve igjen.",
  "signIn.callback.codeLabel": "Feilkode",
  "signIn.callback.openMivo": "Åpne Mivo",
};

/**
 * Portuguese puts an article before the name, as in "Abrir o Mivo", so the name is written out in
 * each sentence and "app.name" holds it bare. A change of name therefore means editing the
 * sentences too, not just that one entry.
 */
const portuguese: Readonly<Record<keyof typeof english, string>> = {
  "app.name": "Mivo",
  "common.mascot.laptop": "Mivo, o gato de um olho só, diante de um notebook",
  "common.mascot.errorMark": "Mivo, o gato de um olho só, confuso, ao lado de um notebook com um X vermelho",
  "signIn.callback.done.title": "Volte para o Mivo",
  "signIn.callback.done.body": "O Mivo está concluindo seu login. Você pode fechar esta aba.",
  "signIn.callback.error.title": "O login não foi concluído",
  "signIn.callback.denied.body": "O acesso foi recusado no navegador. Volte para o Mivo para tentar de novo.",
  "signIn.callback.invalid.body":
    "Este link de login não é válido. Volte para o Mivo e comece o login de novo.",
  "signIn.callback.failed.body":
    "O serviço de login informou um erro. Volte para o Mivo para tentar de novo.",
  "signIn.callback.codeLabel": "Código do erro",
  "signIn.callback.openMivo": "Abrir o Mivo",
};

/**
 * None of these texts contains a brace, so they need no arguments and formatMessage would return
 * them unchanged. A brace added to one would be read as syntax there. The object is keyed by
 * locale code first and message key second, as in the neighbouring message tables.
 */
export const SIGN_IN_PAGE_MESSAGES = { en: english, "nb-NO": norwegian, "pt-BR": portuguese };
