/*
 * Brazilian Portuguese wording for sending a problem report or feedback, from the opening button
 * through the notice of what is sent to the outcome. The keys follow the type of the English
 * report catalog, and the values in braces are filled in on display.
 */
import type { EN_REPORT } from "../en/report";
import type { Translation } from "../join";

/**
 * The \n escapes in report.prefill put title, code and place on three separate lines. The two
 * notices differ only in the recent activity of the conversation, which report.noticeChat adds, so
 * a change to what is sent usually touches both.
 */
export const PT_REPORT: Translation<typeof EN_REPORT> = {
  "report.corner": "Relatar um problema",
  "report.this": "Relatar isto",
  "report.prefill": "Erro: {title}\nCódigo: {code}\nOnde: {where}",
  "report.sentAs": "Será enviado como {email}, para podermos responder.",
  "report.off": "O envio de relatos está desativado neste computador, então nada pode ser enviado.",
  "report.notice":
    "Para nos ajudar a resolver isso, o Mivo envia seu relato à equipe do Mivo com uma captura de tela desta janela, os logs do Mivo e a sua configuração. Senhas, chaves e tokens são removidos antes.",
  "report.noticeChat":
    "Para nos ajudar a resolver isso, o Mivo envia seu relato à equipe do Mivo com uma captura de tela desta janela, a atividade recente desta conversa, os logs do Mivo e a sua configuração. Senhas, chaves e tokens são removidos antes.",
  "report.contents.show": "Ver tudo o que é enviado",
  "report.contents.loading": "Reunindo o que seria enviado…",
  "report.contents.failed": "O Mivo não conseguiu reunir isso. Feche e abra de novo para tentar outra vez.",
  "report.sentAnyway": "Seu relato já tinha sido enviado quando você cancelou. Sua referência é {reference}",
  "report.gathering": "Coletando diagnósticos e enviando seu relato…",
  "report.feedback.body": "Compartilhe uma ideia ou conte o que poderia ser melhor.",
  "report.feedback.what": "Seu feedback",
  "report.either.title": "Enviar feedback ou relatar um problema",
  "report.either.body":
    "Compartilhe uma ideia ou conte o que deu errado. Nada é enviado até você clicar em Enviar. O Mivo inclui a versão do app e o sistema do seu computador.",
  "report.either.what": "Sua mensagem",
};
