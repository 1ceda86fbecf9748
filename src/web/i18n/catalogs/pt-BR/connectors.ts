/*
 * Supplies the Brazilian Portuguese text for finding, adding, signing in to, setting up, switching
 * on and removing connectors. The key's second segment groups strings by place or step, so one
 * condition, such as a missing key, has separate wordings for a list row, a detail page and a chat
 * notice. Many strings also come in pairs: the plain key says "neste computador" and its Web twin
 * says "no seu computador", for a reader in a browser. An edit to one half of a pair usually has
 * to be made in the other. Placeholders carry names, counts and progress into otherwise fixed
 * sentences.
 */
import type { EN_CONNECTORS } from "../en/connectors";
import type { Translation } from "../join";

/**
 * Plural blocks follow ICU syntax, where # prints the count. Unicode's plural rules put 0 and 1
 * under "one" in Brazilian Portuguese, so 0 gives "0 conector" and 2 gives "2 conectores". The
 * leftOut.many message has just an "other" branch because leftOut.one and leftOut.two word the
 * smaller cases; 3 gives "sem 3 conectores". Likewise, row.onPlaces has a fixed plural noun and
 * needs a count above one. In detail.kindWeb, Web means hosted online, not the browser variant.
 * The builtIn texts reverse the default: added connectors start off, built-in ones start on, apart
 * from computer use on Linux.
 */
export const PT_CONNECTORS: Translation<typeof EN_CONNECTORS> = {
  "connectors.found.signInUnknown":
    "Talvez você precise fazer login depois de adicioná-lo. O Mivo não reaproveita os logins dos seus apps de IA.",
  "connectors.found.specificFolder":
    "Configurado para rodar em uma pasta específica. No Mivo, ele roda na pasta de cada conversa, então pode não iniciar.",
  "connectors.found.ignoredSettings": "O Mivo não usa estas configurações: {settings}",
  "connectors.found.banner":
    "O Mivo encontrou {count, plural, one {# conector} other {# conectores}} nos seus apps de IA.",
  "connectors.found.review": "Revisar",
  "connectors.found.title": "Encontrados nos seus apps de IA",
  "connectors.found.body":
    "Escolha quais trazer para o Mivo. Eles começam desligados, então nenhuma conversa os usa até você ligá-los.",
  "connectors.found.from": "De {apps}",
  "connectors.found.signIn":
    "Você vai fazer login de novo depois de adicioná-lo. O Mivo não reaproveita os logins dos seus apps de IA.",
  "connectors.found.keyInCommand":
    "O comando contém uma chave. O Mivo deixa a chave de fora, então adicione-a de novo depois.",
  "connectors.found.add": "Adicionar {count, plural, one {# conector} other {# conectores}}",
  "connectors.found.later": "Agora não",
  "connectors.title": "Conectores",
  "connectors.intro":
    "Os conectores permitem que colegas de equipe usem seus outros apps, como GitHub ou Notion. Cada um fica desligado até você ligá-lo para uma conversa, um colega de equipe ou um projeto.",
  "connectors.reconnect": "Reconectar",
  "connectors.nextChat": "Vale a partir da próxima conversa",
  "connectors.manage": "Gerenciar conectores",
  "connectors.load.pending": "Carregando seus conectores…",
  "connectors.load.failed": "Não foi possível carregar seus conectores.",
  "connectors.add.title": "Adicionar um conector",
  "connectors.add.address": "Adicionar por endereço",
  "connectors.row.onTeammate": "Ligado para {teammate}",
  "connectors.row.onProject": "Ligado para o projeto {project}",
  "connectors.row.onChats": "Ligado em {count, plural, one {# conversa} other {# conversas}}",
  "connectors.row.onPlaces": "Ligado em {count} lugares",
  "connectors.row.off": "Ainda não ligado",
  "connectors.row.keyMissing": "Falta a chave",
  "connectors.row.signInExpired": "Login expirado",
  "connectors.row.statusUnavailable": "Status indisponível",
  "connectors.row.signInNeeded": "Login necessário",
  "connectors.row.signInUnknown": "Talvez precise de login",
  "connectors.row.refused": "O {app} não permitiu",
  "connectors.row.couldNotConnect": "Não foi possível conectar",
  "connectors.row.unsupported": "O {app} não pode usá-lo",
  "connectors.row.local": "Neste computador",
  "connectors.row.localWeb": "No seu computador",
  "connectors.empty.title": "Nenhum conector ainda",
  "connectors.empty.body": "Adicione um para que colegas de equipe usem outro app, como GitHub ou Notion.",
  "connectors.publisher.from": "Por {publisher}",
  "connectors.publisher.github": "Por {owner} no GitHub",
  "connectors.confirm.title": "Adicionar {name}",
  "connectors.confirm.name": "Nome",
  "connectors.confirm.nameHelp": "O nome que você e seus colegas de equipe veem no Mivo.",
  "connectors.confirm.key": "Ele precisa de uma chave",
  "connectors.confirm.publisherSays": "{name} diz:",
  "connectors.confirm.keyStep": "Copie a chave e selecione Colar e salvar.",
  "connectors.confirm.address": "Ele precisa do seu próprio endereço",
  "connectors.confirm.addressStep":
    "Copie seu endereço e selecione Colar e salvar. Ele nunca aparece na tela.",
  "connectors.confirm.startsOff":
    "Ele começa desligado. Ligue-o para uma conversa, um colega de equipe ou um projeto quando quiser usá-lo.",
  "connectors.confirm.submit": "Adicionar conector",
  "connectors.confirm.signIn": "Ele precisa que você faça login",
  "connectors.confirm.signInBody":
    "O navegador vai abrir para você fazer login no {name}. O Mivo salva o login com segurança neste computador.",
  "connectors.confirm.signInSubmit": "Adicionar e fazer login",
  "connectors.confirm.pasteBodyWeb":
    "O Mivo a envia da sua área de transferência para o seu computador e a salva lá com segurança. Ela nunca aparece na tela.",
  "connectors.confirm.signInBodyWeb":
    "Você faz login no {name} neste navegador. O Mivo salva o login com segurança no seu computador.",
  "connectors.signIn.cancelled": "Você interrompeu o login, então o {name} ainda não foi adicionado.",
  "connectors.signIn.failed": "Não foi possível fazer login no {name}",
  "connectors.signIn.failedDetail": "O login parou antes de terminar.",
  "connectors.signIn.publicClientUnsupported":
    "Este serviço ainda não aceita o método de login que o Mivo usa.",
  "connectors.signIn.removeFailed": "O Mivo não conseguiu remover o {name}. Tente novamente.",
  "connectors.address.web": "Um endereço da web",
  "connectors.address.webBody":
    "Ele roda nos servidores de quem criou o app. O endereço começa com https://.",
  "connectors.address.local": "Um comando neste computador",
  "connectors.address.localBody": "Ele roda neste computador quando uma conversa precisa dele.",
  "connectors.address.address": "Endereço",
  "connectors.address.command": "Comando",
  "connectors.address.commandHelp":
    "Copie das instruções do app e cole aqui. Se o comando incluir uma chave, deixe-a de fora; o Mivo pede a chave em seguida.",
  "connectors.address.keyQuestionTitle": "Ele precisa de uma chave?",
  "connectors.address.keyQuestionBody":
    "Alguns apps precisam de uma chave de quem os criou. Se as instruções não mencionarem nenhuma, você pode pular esta parte.",
  "connectors.address.addWithoutKey": "Adicionar sem chave",
  "connectors.address.addKey": "Adicionar uma chave",
  "connectors.address.keyStepTitle": "Adicione as chaves necessárias",
  "connectors.address.next": "Avançar",
  "connectors.address.localWeb": "Um comando no seu computador",
  "connectors.address.localBodyWeb": "Ele roda no seu computador quando uma conversa precisa dele.",
  "connectors.address.privateHint":
    "Este endereço contém uma chave. O Mivo salva o endereço com segurança e mostra só o site.",
  "connectors.detail.where": "Onde está ligado",
  "connectors.detail.whereBody":
    "Uma conversa pode usá-lo quando ele está ligado para ela, para o colega de equipe ou para o projeto.",
  "connectors.detail.chatCaption": "{teammate} · {project}",
  "connectors.detail.chatsEmpty":
    "Não está ligado em nenhuma conversa específica. Ligue-o nos detalhes da conversa.",
  "connectors.detail.kindWeb": "Na web",
  "connectors.detail.kindLocal": "Neste computador",
  "connectors.detail.keySaved": "Chave salva com segurança neste computador",
  "connectors.detail.signedIn": "Login salvo com segurança neste computador",
  "connectors.detail.replaceKey": "Substituir chave",
  "connectors.detail.remove": "Remover conector",
  "connectors.detail.removeTitle": "Remover {name}?",
  "connectors.detail.removeBody": "Remover o {name} também exclui as chaves salvas para ele.",
  "connectors.detail.keyMissingTitle": "Falta a chave do {name}",
  "connectors.detail.keyMissingBody":
    "A chave não está mais salva neste computador, então as conversas não podem usar o conector. Adicione a chave de novo.",
  "connectors.detail.addKey": "Adicionar a chave",
  "connectors.detail.signInExpiredTitle": "Faça login no {name} de novo",
  "connectors.detail.signInExpiredBody":
    "O login expirou, então as conversas não podem usar o {name} até você reconectar.",
  "connectors.detail.blockedTitle": "O {app} não pode usar o {name}",
  "connectors.detail.blockedPolicy":
    "As configurações do {app} na sua organização não permitem isso, e o Mivo não pode alterá-las. As conversas que usam o {app} funcionam sem o {name}.",
  "connectors.detail.kindLocalWeb": "No seu computador",
  "connectors.detail.keySavedWeb": "Chave salva com segurança no seu computador",
  "connectors.detail.signedInWeb": "Login salvo com segurança no seu computador",
  "connectors.detail.keyMissingBodyWeb":
    "A chave não está mais salva no seu computador, então as conversas não podem usar o conector. Adicione a chave de novo.",
  "connectors.browse.title": "Explorar conectores",
  "connectors.browse.intro":
    "Da lista pública no GitHub. Confira quem publica um conector antes de adicioná-lo.",
  "connectors.browse.search": "Buscar conectores",
  "connectors.browse.needsKey": "Precisa de uma chave",
  "connectors.browse.needsAddress": "Precisa do seu próprio endereço",
  "connectors.browse.add": "Adicionar",
  "connectors.browse.saved": "{name} adicionado",
  "connectors.browse.added": "Adicionado",
  "connectors.browse.emptyTitle": "Nenhum conector corresponde a “{query}”",
  "connectors.browse.emptyBody":
    "Se o site do app informar um endereço, você pode adicioná-lo por conta própria.",
  "connectors.browse.offlineTitle": "O Mivo não conseguiu acessar a lista de conectores",
  "connectors.browse.offlineBody":
    "Verifique sua conexão com a internet e tente novamente. Você ainda pode adicionar um conector pelo endereço.",
  "connectors.browse.retry": "Tentar novamente",
  "connectors.browse.loadingMore": "Carregando mais conectores…",
  "connectors.browse.moreFailed": "Não foi possível carregar mais conectores.",
  "connectors.browse.endOfResults": "Fim dos resultados",
  "connectors.browse.noEntriesTitle": "Nenhum conector disponível",
  "connectors.teammate.body": "Valem para todas as conversas de {teammate}.",
  "connectors.project.body": "Valem para todas as conversas deste projeto.",
  "connectors.chat.body": "As mudanças feitas aqui valem só para esta conversa.",
  "connectors.chat.addedBy": "Adicionados pelo {app}",
  "connectors.chat.addedByBody": "O Mivo não controla estes conectores. Altere-os no {app}.",
  "connectors.chat.viaProject": "Ligado para o projeto {project}",
  "connectors.chat.viaTeammate": "Ligado para {teammate}",
  "connectors.chat.change": "Alterar",
  "connectors.chat.notLive": "O app de IA desta conversa não pode adicioná-lo com a conversa em andamento.",
  "connectors.leftOut.one": "Esta conversa foi aberta sem o conector {name}.",
  "connectors.leftOut.keyMissing": "A chave não está salva neste computador.",
  "connectors.leftOut.keyMissingWeb": "A chave não está salva no seu computador.",
  "connectors.leftOut.signInExpired": "O login expirou.",
  "connectors.leftOut.refused": "O {app} não permitiu.",
  "connectors.leftOut.couldNotConnect": "O Mivo não conseguiu conectá-lo.",
  "connectors.leftOut.unsupported": "O {app} não pode usá-lo.",
  "connectors.leftOut.viewConnector": "Ver conector",
  "connectors.leftOut.two": "Esta conversa foi aberta sem os conectores {names}.",
  "connectors.leftOut.many": "Esta conversa foi aberta sem {count, plural, other {# conectores}}.",
  "connectors.leftOut.severalBody": "Os detalhes da conversa mostram o que cada um precisa.",
  "connectors.leftOut.viewDetails": "Ver detalhes",
  "connectors.setup.download": "Baixar o {runtime}",
  "connectors.setup.downloading": "Baixando o {runtime}…",
  "connectors.setup.percent": "{percent}%",
  "connectors.setup.install": "Instalar o {name}",
  "connectors.setup.installing": "Instalando o {name}…",
  "connectors.setup.ready": "Pronto para usar",
  "connectors.setup.title": "Preparando {name}",
  "connectors.setup.body":
    "Ele roda neste computador, então o Mivo está deixando tudo pronto. Você pode sair desta página.",
  "connectors.setup.bodyWeb":
    "Ele roda no seu computador, então o Mivo está deixando tudo pronto. Você pode sair desta página.",
  "connectors.setup.readyTitle": "O {name} está pronto",
  "connectors.setup.readyBody": "Ligue-o abaixo para um colega de equipe, um projeto ou uma conversa.",
  "connectors.setup.working": "Preparando…",
  "connectors.setup.addNote":
    "Ele roda neste computador. O Mivo prepara tudo assim que você adiciona o conector. Isso pode levar um minuto.",
  "connectors.setup.addNoteWeb":
    "Ele roda no seu computador. O Mivo prepara tudo assim que você adiciona o conector. Isso pode levar um minuto.",
  "connectors.setup.failedTitle": "Não foi possível preparar o {name}",
  "connectors.setup.blocked":
    "Sua rede bloqueou o download. Peça à equipe de TI para liberar estes sites e tente novamente:",
  "connectors.setup.proxy":
    "O proxy da sua rede pediu para o Mivo entrar com uma conta, e isso o Mivo não pode fazer. Peça à equipe de TI para liberar o Mivo e tente novamente.",
  "connectors.setup.certificate":
    "Sua rede usa um certificado da empresa em que este computador ainda não confia. Peça à equipe de TI para instalá-lo neste computador e tente novamente.",
  "connectors.setup.certificateWeb":
    "Sua rede usa um certificado da empresa em que o seu computador ainda não confia. Peça à equipe de TI para instalá-lo no seu computador e tente novamente.",
  "connectors.setup.offline": "Verifique sua conexão e tente novamente.",
  "connectors.setup.failed": "Não foi possível preparar",
  "connectors.setup.rowBlocked": "Bloqueado pela sua rede",
  "connectors.setup.rowProxy": "O proxy pede login",
  "connectors.setup.rowCertificate": "Certificado não confiável",
  "connectors.setup.chatBlocked":
    "Sua rede bloqueou a preparação. Peça à equipe de TI para liberar {hosts} e tente novamente.",
  "connectors.setup.chatProxy":
    "O proxy da sua rede pediu para o Mivo entrar com uma conta. Peça à equipe de TI para liberar o Mivo e tente novamente.",
  "connectors.setup.chatCertificate":
    "Sua rede usa um certificado da empresa em que este computador não confia. Peça à equipe de TI para instalá-lo e tente novamente.",
  "connectors.setup.chatOffline": "O Mivo não conseguiu prepará-lo. Verifique sua conexão e tente novamente.",
  "connectors.setup.package": "{package} {version} do {registry}",
  "connectors.setup.packageUnpinned": "{package} do {registry}",
  "connectors.setup.other": "Algo deu errado durante a preparação. Tente novamente.",
  "connectors.builtIn.badge": "Integrado ao Mivo",
  "connectors.builtIn.computer": "Permite que colegas de equipe usem apps no seu computador.",
  "connectors.builtIn.chrome": "Permite que colegas de equipe usem seu navegador Chrome.",
  "connectors.builtIn.intro":
    "Os conectores permitem que colegas de equipe usem seu computador e outros apps, como GitHub ou Notion. Os integrados ao Mivo começam ligados. Os que você adiciona começam desligados.",
  "connectors.builtIn.offTeammate": "Desligado para {teammate}",
  "connectors.builtIn.offProject": "Desligado para o projeto {project}",
  "connectors.builtIn.whereBody":
    "Ele fica ligado, a menos que você o desligue para uma conversa, para o colega de equipe ou para o projeto.",
  "connectors.builtIn.introLinux":
    "Os conectores permitem que colegas de equipe usem seu computador e outros apps, como GitHub ou Notion. Os integrados ao Mivo começam ligados, exceto o Uso do computador no Linux. Os que você adiciona começam desligados.",
  "connectors.builtIn.linuxOff":
    "Começa desligado no Linux, onde o controle da área de trabalho ainda não é confiável. Ligue-o para um colega de equipe, um projeto ou uma conversa se quiser testar.",
  "connectors.builtIn.linuxChatsEmpty":
    "Não foi ligado em nenhuma conversa específica. Ligue-o nos detalhes da conversa.",
  "connectors.builtIn.chatsEmpty":
    "Não foi desligado em nenhuma conversa específica. Desligue-o nos detalhes da conversa.",
  "connectors.builtIn.aside": "Integrado ao Mivo. Você pode desligá-lo, mas não removê-lo.",
  "connectors.builtIn.unavailable": "Indisponível para o {app}",
};
