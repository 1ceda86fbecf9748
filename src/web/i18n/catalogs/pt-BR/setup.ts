import type { EN_SETUP } from "../en/setup";
import type { Translation } from "../join";

export const PT_SETUP: Partial<Translation<typeof EN_SETUP>> = {
  "setup.starting.title": "Preparando o Mivo…",
  "setup.starting.credentials":
    "Se o macOS pedir, digite a senha que você usa para entrar no Mac e escolha **Permitir Sempre**.",
  "setup.chooseEngines.titleTrial": "Escolha os apps de IA dos seus colegas de equipe",
  "setup.chooseEngines.bodyPro": "Escolha quantos quiser.",
  "setup.chooseEngines.footerTrial": "Você pode mudar isso depois em Apps de IA, em Configurações.",
  "setup.chooseEngines.use": "Usar {engine}",
  "setup.chooseEngines.state.loggedOut": "Sem login",
  "setup.loggedOut.title": "Faça login nos seus apps de IA",
  "setup.credentialsDenied.title": "Permita o acesso às suas Chaves",
  "setup.credentialsDenied.body":
    "Escolha **Tentar novamente**. Digite a senha que você usa para entrar no Mac ou, se for diferente, a senha das chaves de início de sessão. Escolha **Permitir Sempre**.",
  "setup.reconnecting.title": "Reconectando ao serviço em segundo plano do Mivo…",
};
