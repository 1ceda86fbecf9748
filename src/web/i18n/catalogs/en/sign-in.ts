/**
 * Words signing in, both from the app, which opens a browser, and on the web, where the signIn.web
 * texts take over. The emailCode texts follow one path: a code goes to {email}, the person
 * verifies it, the Microsoft account is linked, and a second Microsoft sign-in finishes, so
 * verifiedBody must not say the person is already in. timedResend needs {seconds} as a number for
 * its plural: 1 gives “Resend in 1 second”, 30 gives “Resend in 30 seconds”. unknownResend takes
 * no value and so fits when there is no wait to count down. invalid still allows another try with
 * the code, while attempts asks for a new one or a pause.
 */
export const EN_SIGN_IN = {
  "signIn.title": "Sign in to Mivo",
  "signIn.body":
    "Mivo opens your web browser so you can sign in. New to Mivo? The same button creates your account.",
  "signIn.lost":
    "You’re signed out: this computer has no open keychain where Mivo could keep your sign-in. Sign in again to go on.",
  "signIn.continue": "Continue in browser",
  "signIn.welcome": "Welcome to Mivo! 👋",
  "signIn.unavailable": "Sign-in isn’t available here yet.",
  "signIn.updateRequired.title": "Update Mivo to keep using it",
  "signIn.trial.skipFailed": "Mivo couldn’t save your setup progress. Try again.",
  "signIn.web.body":
    "Sign in with Google, GitHub or Microsoft. New to Mivo? The same button creates your account.",
  "signIn.web.continue": "Sign in",
  "signIn.web.redirecting": "Taking you to sign-in…",
  "signIn.emailCode.title": "Check your email",
  "signIn.emailCode.sent": "We sent a code to {email}. Enter it to link your Microsoft account to Mivo.",
  "signIn.emailCode.field": "Email code",
  "signIn.emailCode.hint": "Use the code from your latest email.",
  "signIn.emailCode.verify": "Verify code",
  "signIn.emailCode.invalid": "That code is wrong or has expired. Try again, or request a new code.",
  "signIn.emailCode.retry": "Try again",
  "signIn.emailCode.resend": "Resend code",
  "signIn.emailCode.timedResend": "Resend in {seconds, plural, one {# second} other {# seconds}}",
  "signIn.emailCode.timedLimit":
    "Too many code requests. Wait before sending another. You can still try the code you received.",
  "signIn.emailCode.unknownResend": "Resend unavailable for now",
  "signIn.emailCode.unknownLimit": "Too many code requests. Try again later.",
  "signIn.emailCode.attempts": "Too many attempts. Request a new code, or try again later.",
  "signIn.emailCode.sendFailure": "We couldn’t send a code. Try again.",
  "signIn.emailCode.exit": "Back to sign in",
  "signIn.emailCode.verifiedTitle": "Email verified",
  "signIn.emailCode.verifiedBody":
    "Your Microsoft account is linked. Sign in with Microsoft again to finish.",
  "signIn.emailCode.finish": "Sign in with Microsoft again",
} as const;
