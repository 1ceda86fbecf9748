/*
 * Supplies the Portuguese wording for the marketplace, from browsing and adding an item to
 * publishing one and reporting one. The texts also state terms to the user: an added copy is
 * editable and isn't altered by publisher updates, publishing makes the chosen files public under
 * MIT, and third-party notices stay with each copy. A change of wording here can therefore change
 * what the user is told they agree to. As the table is Partial, a key can be missing from it
 * without a type error.
 */
import type { EN_MARKETPLACE } from "../en/marketplace";
import type { Translation } from "../join";

/**
 * `{number, plural, other {#}}` is ICU message syntax with only the required `other` branch, used
 * to print a number: 1 and 2 both take that branch, giving "Licença 1" and "Licença 2". The limits
 * of 128 characters and 2.000 bytes are written into the text, not passed in, so they must be
 * edited by hand if the checks change; the dot is the Portuguese thousands separator, meaning two
 * thousand. `LICENSE` and `manifest.json` are file names and stay as they are. `marketplace.meta`
 * with "Tarefa treinada", "Ana" and "3" reads "Tarefa treinada · por Ana · versão 3".
 */
export const PT_MARKETPLACE: Partial<Translation<typeof EN_MARKETPLACE>> = {
  "marketplace.addItem": "Adicionar aos meus itens",
  "marketplace.openInstalled": "Abrir minha cópia",
  "marketplace.repairBody":
    "O Mivo preservou arquivos que podem ter mudado. Fale com o suporte para reparar esta instalação antes de adicioná-la novamente.",
  "marketplace.pinnedCopy":
    "Você pode editar esta cópia. Atualizações do publicador não a alteram. Os créditos de autoria permanecem com sua cópia.",
  "marketplace.title": "Marketplace",
  "marketplace.browse": "Explorar marketplace",
  "marketplace.all": "Todos os itens",
  "marketplace.public": "Marketplace público",
  "marketplace.report": "Denunciar",
  "marketplace.author": "Autor: {author}",
  "marketplace.notices": "LICENSE e avisos de terceiros acompanham cada cópia.",
  "marketplace.sourcePreview": "Prévia do arquivo",
  "marketplace.installing": "Adicionando a {name}…",
  "marketplace.installingBody": "Mivo está salvando os arquivos e verificando o resultado.",
  "marketplace.installed": "Adicionado",
  "marketplace.withdrawn": "Este item foi retirado.",
  "marketplace.reportBody":
    "Conte o que há de errado com este item. Sua denúncia será enviada ao operador do marketplace.",
  "marketplace.sendReport": "Enviar denúncia",
  "marketplace.reportSent": "Denúncia enviada",
  "marketplace.update": "Atualize Mivo no seu computador",
  "marketplace.updateBody": "Esta versão precisa de um Mivo mais recente. Atualize Mivo e tente de novo.",
  "marketplace.publish": "Publicar no marketplace",
  "marketplace.previewBody":
    "Escolha arquivos do seu colega de equipe ou tarefa treinada e leia a cópia exata que será pública.",
  "marketplace.licenceLine": "Licença: {licence}",
  "marketplace.noticePathNumbered": "Arquivo de aviso de terceiros {number, plural, other {#}}",
  "marketplace.noticeAuthorNumbered": "Nome público do autor {number, plural, other {#}}",
  "marketplace.noticeLicenceNumbered": "Licença {number, plural, other {#}}",
  "marketplace.selectedOnly": "A cópia completa inclui os arquivos selecionados e o manifest.json gerado.",
  "marketplace.excluded":
    "Deixe de fora dados, memórias, conversas, agendamentos, credenciais, caminhos do computador e configurações de permissão.",
  "marketplace.confirmBody":
    "Qualquer pessoa conectada ao Mivo poderá encontrar e instalar esta versão assim que você publicar.",
  "marketplace.publishConsent":
    "Ao publicar, você confirma permissão para compartilhar os arquivos com esta autoria sob MIT, mantendo os avisos de terceiros.",
  "marketplace.viewListing": "Ver item publicado",
  "marketplace.skill": "Tarefa treinada",
  "marketplace.coworker": "Colega de equipe",
  "marketplace.searchLimit": "Use até 128 caracteres na busca.",
  "marketplace.previewFailed":
    "Não foi possível carregar os arquivos. Escolha Ver arquivos para tentar de novo.",
  "marketplace.reportLimit": "Descreva o problema em 1 a 2.000 bytes de texto.",
  "marketplace.fileBytes": "{bytes} bytes",
  "marketplace.addNotice": "Adicionar crédito de terceiros",
  "marketplace.packageRequired":
    "Inclua LICENSE, o arquivo de instruções e todos os avisos de terceiros declarados. Adicione os arquivos ausentes a este item e atualize a prévia.",
  "marketplace.preparing": "Verificando a publicação…",
  "marketplace.meta": "{kind} · por {author} · versão {version}",
  "marketplace.addToTeammate": "Adicionar a um colega de equipe",
  "marketplace.addCopyTo": "Adicionar uma cópia editável a",
  "marketplace.filesTab": "Arquivos · {count}",
  "marketplace.itUses": "Ele usa",
  "marketplace.publisher": "Publicador",
  "marketplace.reportItem": "Denunciar este item",
  "marketplace.installedTo": "Adicionado a {name}. Funciona em todos os projetos.",
  "marketplace.excludedFile": "Remova {file} da seleção.",
};
