/*
 * Brazilian Portuguese wording for the browser version, which works through the app on the
 * person's computer. It covers three situations: a computer that can't be reached, an account with
 * no computer connected, and a read-only view of what was last seen.
 */
import type { EN_WEB } from "../en/web";
import type { Translation } from "../join";

/**
 * web.offline.body and web.connect.body lead the reader to "Mivo no navegador" in Configurações,
 * and the latter also names "Ativar acesso pela web". These names must match the labels on that
 * settings page.
 */
export const PT_WEB: Translation<typeof EN_WEB> = {
  "web.sync.mayBeOutOfDate": "Pode estar desatualizado",
  "web.sync.updating": "Atualizando…",
  "web.sync.lastUpdated": "Última atualização: {when}",
  "web.offline.title": "O Mivo no seu computador não está acessível",
  "web.offline.body":
    "O Mivo no navegador funciona por meio do Mivo no seu computador, que não está conectado agora. Verifique se o computador está ligado e online, se o Mivo está aberto nele e se está conectado em Mivo no navegador, nas Configurações. Depois, tente novamente.",
  "web.offline.lastSeen": "Visto pela última vez: {when}",
  "web.connect.title": "Conecte o Mivo no seu computador",
  "web.connect.body":
    "O Mivo no navegador funciona por meio do Mivo no seu computador, e ainda não há nenhum computador conectado a esta conta. Instale o Mivo no seu computador, selecione Ativar acesso pela web em Mivo no navegador, nas Configurações, e conecte com esta conta.",
  "web.connect.check": "Verificar de novo",
  "web.copy.title": "Não foi possível acessar o Mivo no seu computador",
  "web.copy.body": "Mostrando o que você viu por último.",
  "web.copy.placeholder": "Somente leitura enquanto o Mivo está indisponível",
  "web.copy.missing.title": "Conversa indisponível",
  "web.copy.missing.body": "Esta conversa só fica disponível quando o Mivo no seu computador voltar.",
};
