/*
 * Brazilian Portuguese wording for text shared across the app: buttons, relative times, save
 * failures and descriptions of the mascot pictures. It is one flat object of dotted keys with no
 * logic. The import is type-only, so the English catalog serves as a compile-time shape and this
 * module loads none of its text at runtime.
 */
import type { EN_COMMON } from "../en/common";
import type { Translation } from "../join";

/**
 * Braced names are filled in by name, so {time} must keep its spelling; given 14:05,
 * common.time.todayAt reads "hoje às 14:05". The two save failures ask for different things:
 * renameSaveFailed says to try again, while notKept asks the user to leave the app open until
 * saving works.
 */
export const PT_COMMON: Translation<typeof EN_COMMON> = {
  "common.approve": "Aprovar",
  "common.deny": "Recusar",
  "common.productName": "Mivo",
  "common.close": "Fechar",
  "common.breadcrumb": "Trilha de navegação",
  "common.tryAgain": "Tentar novamente",
  "common.tooLong": "O texto é longo demais. Encurte-o.",
  "common.copyErrorDetails": "Copiar detalhes do erro",
  "common.advanced": "Avançado",
  "common.signOut": "Sair",
  "common.askToChange": "Pedir mudança",
  "common.unarchive": "Desarquivar",
  "common.dismiss": "Dispensar",
  "common.chatFolder": "Pasta da conversa",
  "common.save": "Salvar",
  "common.renameSaveFailed": "O Mivo não conseguiu salvar essa alteração. Tente novamente.",
  "common.time.justNow": "agora mesmo",
  "common.time.todayAt": "hoje às {time}",
  "common.time.yesterday": "ontem",
  "common.mascot.waving": "Mivo, um gato ruivo e branco de um olho só, acenando",
  "common.mascot.stretch": "Mivo, o gato de um olho só, se espreguiçando, pronto para começar",
  "common.mascot.connector": "Mivo, o gato de um olho só, conectando dois cabos",
  "common.mascot.sitting": "Mivo, o gato de um olho só, sentado",
  "common.mascot.folder": "Mivo, o gato de um olho só, carregando uma pasta",
  "common.mascot.sleeping": "Mivo, o gato de um olho só, dormindo",
  "common.mascot.trioTeam":
    "Mivo, o gato de um olho só, e seus amigos Pimbo e Ondessa em volta de um notebook",
  "common.mascot.peeking": "Mivo, o gato de um olho só, espiando por cima da borda",
  "common.mascot.pimboClipboard": "Pimbo, o amigo preto e branco do Mivo, segurando uma prancheta conferida",
  "common.mascot.waveBust": "Mivo, o gato ruivo e branco de um olho só, acenando",
  "common.mascot.errorScreen":
    "Mivo, o gato de um olho só, confuso, ao lado de um notebook com a tela rachada",
  "common.mascot.offlinePlug": "Mivo, o gato de um olho só, segurando um cabo desconectado",
  "common.mascot.offlineTangle":
    "Mivo, o gato de um olho só, enrolado em um cabo e segurando as pontas soltas",
  "common.notKept":
    "O Mivo não consegue salvar o que você escreveu no momento, talvez porque o disco esteja cheio. Deixe o Mivo aberto até que consiga.",
};
