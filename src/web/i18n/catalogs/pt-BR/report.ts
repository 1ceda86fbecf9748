import type { EN_REPORT } from "../en/report";
import type { Translation } from "../join";

export const PT_REPORT: Partial<Translation<typeof EN_REPORT>> = {
  "report.corner": "Relatar um problema",
  "report.this": "Relatar isto",
  "report.prefill": "Erro: {title}\nCódigo: {code}\nOnde: {where}",
  "report.notice":
    "Para nos ajudar a resolver isso, o Mivo envia seu relato à equipe do Mivo com uma captura de tela desta janela, os logs do Mivo e a sua configuração. Senhas, chaves e tokens são removidos antes.",
  "report.gathering": "Coletando diagnósticos e enviando seu relato…",
  "report.either.body":
    "Compartilhe uma ideia ou conte o que deu errado. Nada é enviado até você clicar em Enviar. O Mivo inclui a versão do app e o sistema do seu computador.",
};
