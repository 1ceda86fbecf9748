/*
 * Brazilian Portuguese wording for signing in, both from the app through a browser and directly on
 * the web, and for confirming an email code that links a Microsoft account. The email part follows
 * the steps of that path: code sent, code checked or refused, another one requested, and a final
 * sign-in with Microsoft once the address is verified.
 */
import type { EN_SIGN_IN } from "../en/sign-in";
import type { Translation } from "../join";

/**
 * The timed and unknown variants cover whether the wait before another code can be told. {seconds}
 * must be a number because a plural block reads it: 1 gives "Reenviar em 1 segundo" and 30 gives
 * "Reenviar em 30 segundos". signIn.emailCode.timedLimit also says that the code already received
 * can still be tried, which signIn.emailCode.unknownLimit leaves out.
 */
export const PT_SIGN_IN: Translation<typeof EN_SIGN_IN> = {
  "signIn.title": "Entrar no Mivo",
  "signIn.body":
    "O Mivo abre o navegador para você entrar. Primeira vez no Mivo? O mesmo botão cria sua conta.",
  "signIn.lost":
    "Você saiu: este computador não tem um chaveiro aberto onde o Mivo possa guardar seu login. Entre novamente para continuar.",
  "signIn.continue": "Continuar no navegador",
  "signIn.welcome": "Boas-vindas ao Mivo! 👋",
  "signIn.unavailable": "O login ainda não está disponível aqui.",
  "signIn.updateRequired.title": "Atualize o Mivo para continuar usando",
  "signIn.trial.skipFailed": "O Mivo não conseguiu salvar o progresso da sua configuração. Tente novamente.",
  "signIn.web.body":
    "Entre com Google, GitHub ou Microsoft. Primeira vez no Mivo? O mesmo botão cria sua conta.",
  "signIn.web.continue": "Entrar",
  "signIn.web.redirecting": "Levando você para o login…",
  "signIn.emailCode.title": "Confira seu e-mail",
  "signIn.emailCode.sent":
    "Enviamos um código para {email}. Digite-o para vincular sua conta Microsoft ao Mivo.",
  "signIn.emailCode.field": "Código do e-mail",
  "signIn.emailCode.hint": "Use o código do e-mail mais recente.",
  "signIn.emailCode.verify": "Verificar código",
  "signIn.emailCode.invalid": "Esse código está errado ou expirou. Tente novamente ou peça um novo código.",
  "signIn.emailCode.retry": "Tentar novamente",
  "signIn.emailCode.resend": "Reenviar código",
  "signIn.emailCode.timedResend": "Reenviar em {seconds, plural, one {# segundo} other {# segundos}}",
  "signIn.emailCode.timedLimit":
    "Você pediu códigos demais. Espere um pouco antes de pedir outro. Você ainda pode tentar o código que recebeu.",
  "signIn.emailCode.unknownResend": "Reenvio indisponível no momento",
  "signIn.emailCode.unknownLimit": "Você pediu códigos demais. Tente novamente mais tarde.",
  "signIn.emailCode.attempts": "Muitas tentativas. Peça um novo código ou tente novamente mais tarde.",
  "signIn.emailCode.sendFailure": "Não conseguimos enviar um código. Tente novamente.",
  "signIn.emailCode.exit": "Voltar para entrar",
  "signIn.emailCode.verifiedTitle": "E-mail verificado",
  "signIn.emailCode.verifiedBody":
    "Sua conta Microsoft está vinculada. Entre com a Microsoft novamente para concluir.",
  "signIn.emailCode.finish": "Entrar com a Microsoft novamente",
};
