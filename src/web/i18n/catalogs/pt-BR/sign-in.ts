import type { EN_SIGN_IN } from "../en/sign-in";
import type { Translation } from "../join";

export const PT_SIGN_IN: Partial<Translation<typeof EN_SIGN_IN>> = {
  "signIn.title": "Entrar no Mivo",
  "signIn.continue": "Continuar no navegador",
  "signIn.welcome": "Boas-vindas ao Mivo! 👋",
  "signIn.unavailable": "O login ainda não está disponível aqui.",
  "signIn.updateRequired.title": "Atualize o Mivo para continuar usando",
  "signIn.web.body":
    "Entre com Google, GitHub ou Microsoft. Primeira vez no Mivo? O mesmo botão cria sua conta.",
  "signIn.web.continue": "Entrar",
  "signIn.web.redirecting": "Levando você para o login…",
  "signIn.emailCode.title": "Confira seu e-mail",
  "signIn.emailCode.sent":
    "Enviamos um código para {email}. Digite-o para vincular sua conta Microsoft ao Mivo.",
  "signIn.emailCode.field": "Código do e-mail",
  "signIn.emailCode.verify": "Verificar código",
  "signIn.emailCode.resend": "Reenviar código",
  "signIn.emailCode.timedResend": "Reenviar em {seconds, plural, one {# segundo} other {# segundos}}",
  "signIn.emailCode.unknownResend": "Reenvio indisponível no momento",
  "signIn.emailCode.exit": "Voltar para entrar",
  "signIn.emailCode.finish": "Entrar com a Microsoft novamente",
};
