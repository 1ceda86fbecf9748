/*
 * Brazilian Portuguese wording for first-time setup: checking for AI apps, installing, connecting
 * and logging in to them, macOS keychain access, and reconnecting to the background service. The
 * groups of keys match the states a person can meet, with a title and mostly a body or footer for
 * each. The object holds text alone; which state is shown is decided by the code that reads it.
 */
import type { EN_SETUP } from "../en/setup";
import type { Translation } from "../join";

/**
 * The double asterisks are part of the strings and mark the names of buttons to press, so they
 * must stay paired around the whole name. "Permitir Sempre" appears in two messages, and both have
 * to match the button that macOS shows. {engine} stands after "o" in one state text, which fixes a
 * masculine article whatever name is filled in.
 */
export const PT_SETUP: Translation<typeof EN_SETUP> = {
  "setup.checking.title": "Verificando seus apps de IA…",
  "setup.starting.title": "Preparando o Mivo…",
  "setup.starting.body":
    "Isso leva alguns segundos. Depois, o Mivo vai procurar os apps de IA que você já usa neste computador.",
  "setup.starting.credentials":
    "Se o macOS pedir, digite a senha que você usa para entrar no Mac e escolha **Permitir Sempre**.",
  "setup.chooseEngines.titleTrial": "Escolha os apps de IA dos seus colegas de equipe",
  "setup.chooseEngines.bodyPro": "Escolha quantos quiser.",
  "setup.chooseEngines.footerTrial": "Você pode mudar isso depois em Apps de IA, em Configurações.",
  "setup.chooseEngines.use": "Usar {engine}",
  "setup.chooseEngines.state.notInstalled": "Não instalado",
  "setup.chooseEngines.state.unchecked": "Não foi possível verificar o {engine}",
  "setup.chooseEngines.state.loggedOut": "Sem login",
  "setup.chooseEngines.state.installing": "Instalando…",
  "setup.chooseEngines.state.waitingForLogin": "Aguardando você fazer login no navegador…",
  "setup.missing.title": "Instale um app de IA para continuar",
  "setup.missing.body":
    "Seus colegas de equipe trabalham por meio de um app de IA que você já assina. Escolha um em que você tenha conta, e o Mivo faz a instalação para você.",
  "setup.missing.footer": "A instalação pode abrir o navegador para você fazer login.",
  "setup.unconnected.title": "Conecte seus apps de IA",
  "setup.unconnected.body":
    "Seu computador tem apps de IA. O Mivo precisa de um pequeno programa para trabalhar com cada um, e o baixa uma única vez.",
  "setup.loggedOut.title": "Faça login nos seus apps de IA",
  "setup.loggedOut.body":
    "Seu computador tem apps de IA, mas você ainda não fez login neles. O Mivo só pode usá-los depois do login.",
  "setup.loggedOut.footer": "O login é feito no navegador.",
  "setup.credentialsDenied.title": "Permita o acesso às suas Chaves",
  "setup.credentialsDenied.body":
    "Escolha **Tentar novamente**. Digite a senha que você usa para entrar no Mac ou, se for diferente, a senha das chaves de início de sessão. Escolha **Permitir Sempre**.",
  "setup.reconnecting.title": "Reconectando ao serviço em segundo plano do Mivo…",
  "setup.reconnecting.body": "O Mivo está tentando de novo automaticamente. Isso pode levar alguns segundos.",
  "setup.reconnecting.unsaved":
    "Você tem alterações não salvas. Salve ou descarte-as para o Mivo se reconectar.",
};
