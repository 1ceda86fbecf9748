import type { EN_SIGN_IN } from "../en/sign-in";
import type { Translation } from "../join";

export const NB_SIGN_IN: Translation<typeof EN_SIGN_IN> = {
  "signIn.title": "Logg inn på Mivo",
  "signIn.body":
    "Mivo åpner nettleseren, så du kan logge inn. Ny i Mivo? Den samme knappen oppretter kontoen din.",
  "signIn.lost":
    "Du er logget ut: Denne datamaskinen har ingen åpen nøkkelring der Mivo kan ta vare på innloggingen din. Logg inn igjen for å fortsette.",
  "signIn.continue": "Fortsett i nettleseren",
  "signIn.welcome": "Velkommen til Mivo! 👋",
  "signIn.unavailable": "Innlogging er ikke tilgjengelig her ennå.",
  "signIn.updateRequired.title": "Oppdater Mivo for å fortsette å bruke det",
  "signIn.trial.skipFailed": "Mivo kunne ikke lagre hvor langt du er kommet i oppsettet. Prøv igjen.",
  "signIn.web.body":
    "Logg inn med Google, GitHub eller Microsoft. Ny i Mivo? Den samme knappen oppretter kontoen din.",
  "signIn.web.continue": "Logg inn",
  "signIn.web.redirecting": "Sender deg til innlogging…",
  "signIn.emailCode.title": "Sjekk e-posten din",
  "signIn.emailCode.sent":
    "Vi sendte en kode til {email}. Skriv den inn for å koble Microsoft-kontoen din til Mivo.",
  "signIn.emailCode.field": "E-postkode",
  "signIn.emailCode.hint": "Bruk koden fra den nyeste e-posten.",
  "signIn.emailCode.verify": "Bekreft kode",
  "signIn.emailCode.invalid": "Koden er feil eller utløpt. Prøv igjen, eller be om en ny kode.",
  "signIn.emailCode.retry": "Prøv igjen",
  "signIn.emailCode.resend": "Send koden på nytt",
  "signIn.emailCode.timedResend": "Send på nytt om {seconds, plural, one {# sekund} other {# sekunder}}",
  "signIn.emailCode.timedLimit":
    "Du har bedt om for mange koder. Vent litt før du ber om en ny. Du kan fortsatt prøve koden du har fått.",
  "signIn.emailCode.unknownResend": "Kan ikke sende på nytt akkurat nå",
  "signIn.emailCode.unknownLimit": "Du har bedt om for mange koder. Prøv igjen senere.",
  "signIn.emailCode.attempts": "For mange forsøk. Be om en ny kode, eller prøv igjen senere.",
  "signIn.emailCode.sendFailure": "Vi kunne ikke sende en kode. Prøv igjen.",
  "signIn.emailCode.exit": "Tilbake til innlogging",
  "signIn.emailCode.verifiedTitle": "E-postadressen er bekreftet",
  "signIn.emailCode.verifiedBody":
    "Microsoft-kontoen din er koblet til. Logg inn med Microsoft på nytt for å fullføre.",
  "signIn.emailCode.finish": "Logg inn med Microsoft på nytt",
};
