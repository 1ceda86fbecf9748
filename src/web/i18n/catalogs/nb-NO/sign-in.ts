import type { EN_SIGN_IN } from "../en/sign-in";
import type { Translation } from "../join";

export const NB_SIGN_IN: Partial<Translation<typeof EN_SIGN_IN>> = {
  "signIn.title": "Logg inn på Mivo",
  "signIn.continue": "Fortsett i nettleseren",
  "signIn.welcome": "Velkommen til Mivo! 👋",
  "signIn.unavailable": "Innlogging er ikke tilgjengelig her ennå.",
  "signIn.updateRequired.title": "Oppdater Mivo for å fortsette å bruke det",
  "signIn.web.body":
    "Logg inn med Google, GitHub eller Microsoft. Ny i Mivo? Den samme knappen oppretter kontoen din.",
  "signIn.web.continue": "Logg inn",
  "signIn.web.redirecting": "Sender deg til innlogging…",
  "signIn.emailCode.title": "Sjekk e-posten din",
  "signIn.emailCode.sent":
    "Vi sendte en kode til {email}. Skriv den inn for å koble Microsoft-kontoen din til Mivo.",
  "signIn.emailCode.field": "E-postkode",
  "signIn.emailCode.verify": "Bekreft kode",
  "signIn.emailCode.resend": "Send koden på nytt",
  "signIn.emailCode.timedResend": "Send på nytt om {seconds, plural, one {# sekund} other {# sekunder}}",
  "signIn.emailCode.unknownResend": "Kan ikke sende på nytt akkurat nå",
};
