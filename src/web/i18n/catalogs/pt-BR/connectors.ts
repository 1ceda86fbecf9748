import type { EN_CONNECTORS } from "../en/connectors";
import type { Translation } from "../join";

export const PT_CONNECTORS: Partial<Translation<typeof EN_CONNECTORS>> = {
  "connectors.found.ignoredSettings": "O Mivo não usa estas configurações: {settings}",
  "connectors.found.banner": "O Mivo encontrou {count} conectores nos seus apps de IA.",
  "connectors.found.title": "Encontrados nos seus apps de IA",
  "connectors.found.from": "De {apps}",
  "connectors.found.add": "Adicionar {count, plural, one {# conector} other {# conectores}}",
  "connectors.reconnect": "Reconectar",
  "connectors.add.title": "Adicionar um conector",
  "connectors.row.onProject": "Ligado para o projeto {project}",
  "connectors.row.onChats": "Ligado em {count, plural, one {# conversa} other {# conversas}}",
  "connectors.row.onPlaces": "Ligado em {count} lugares",
  "connectors.row.off": "Ainda não ligado",
  "connectors.row.keyMissing": "Falta a chave",
  "connectors.row.signInNeeded": "Login necessário",
  "connectors.row.refused": "O {app} não permitiu",
  "connectors.row.local": "Neste computador",
  "connectors.row.localWeb": "No seu computador",
  "connectors.confirm.key": "Ele precisa de uma chave",
  "connectors.confirm.publisherSays": "{name} diz:",
  "connectors.confirm.keyStep": "Copie a chave e selecione Colar e salvar.",
  "connectors.confirm.startsOff":
    "Ele começa desligado. Ligue-o para uma conversa, um colega de equipe ou um projeto quando quiser usá-lo.",
  "connectors.confirm.signInSubmit": "Adicionar e fazer login",
  "connectors.signIn.failed": "Não foi possível fazer login no {name}",
  "connectors.address.web": "Um endereço da web",
  "connectors.address.local": "Um comando neste computador",
  "connectors.address.localBody": "Ele roda neste computador quando uma conversa precisa dele.",
  "connectors.detail.chatCaption": "{teammate} · {project}",
  "connectors.detail.removeTitle": "Remover {name}?",
  "connectors.detail.blockedTitle": "O {app} não pode usar o {name}",
  "connectors.browse.title": "Explorar conectores",
  "connectors.browse.intro":
    "Da lista pública no GitHub. Confira quem publica um conector antes de adicioná-lo.",
  "connectors.browse.emptyTitle": "Nenhum conector corresponde a “{query}”",
  "connectors.teammate.body": "Valem para todas as conversas de {teammate}.",
  "connectors.chat.addedBy": "Adicionados pelo {app}",
  "connectors.leftOut.one": "Esta conversa foi aberta sem o conector {name}.",
  "connectors.leftOut.viewConnector": "Ver conector",
  "connectors.leftOut.two": "Esta conversa foi aberta sem os conectores {names}.",
  "connectors.leftOut.many": "Esta conversa foi aberta sem {count, plural, other {# conectores}}.",
  "connectors.leftOut.severalBody": "Os detalhes da conversa mostram o que cada um precisa.",
  "connectors.setup.download": "Baixar o {runtime}",
  "connectors.setup.downloading": "Baixando o {runtime}…",
  "connectors.setup.percent": "{percent}%",
  "connectors.setup.title": "Preparando {name}",
  "connectors.setup.blocked":
    "Sua rede bloqueou o download. Peça à equipe de TI para liberar estes sites e tente novamente:",
  "connectors.setup.certificate":
    "Sua rede usa um certificado da empresa em que este computador ainda não confia. Peça à equipe de TI para instalá-lo neste computador e tente novamente.",
  "connectors.setup.rowProxy": "O proxy pede login",
  "connectors.setup.chatBlocked":
    "Sua rede bloqueou a preparação. Peça à equipe de TI para liberar {hosts} e tente novamente.",
  "connectors.setup.chatProxy":
    "O proxy da sua rede pediu para o Mivo entrar com uma conta. Peça à equipe de TI para liberar o Mivo e tente novamente.",
  "connectors.setup.package": "{package} {version} do {registry}",
  "connectors.setup.packageUnpinned": "{package} do {registry}",
  "connectors.builtIn.badge": "Integrado ao Mivo",
  "connectors.builtIn.offTeammate": "Desligado para {teammate}",
  "connectors.builtIn.introLinux":
    "Os conectores permitem que colegas de equipe usem seu computador e outros apps, como GitHub ou Notion. Os integrados ao Mivo começam ligados, exceto o Uso do computador no Linux. Os que você adiciona começam desligados.",
};
