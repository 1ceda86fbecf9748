import type { EN_COMMON } from "../en/common";
import type { Translation } from "../join";

export const PT_COMMON: Partial<Translation<typeof EN_COMMON>> = {
  "common.approve": "Aprovar",
  "common.deny": "Recusar",
  "common.productName": "Mivo",
  "common.tryAgain": "Tente novamente",
  "common.signOut": "Sair",
  "common.askToChange": "Pedir mudança",
  "common.unarchive": "Desarquivar",
  "common.renameSaveFailed": "O Mivo não conseguiu salvar essa alteração. Tente novamente.",
  "common.time.justNow": "agora mesmo",
  "common.time.todayAt": "hoje às {time}",
  "common.time.yesterday": "ontem",
  "common.mascot.waving": "Mivo, um gato ruivo e branco de um olho só, acenando",
  "common.mascot.sleeping": "Mivo, o gato de um olho só, dormindo",
  "common.mascot.trioTeam":
    "Mivo, o gato de um olho só, e seus amigos Pimbo e Ondessa em volta de um notebook",
  "common.mascot.pimboClipboard": "Pimbo, o amigo preto e branco do Mivo, segurando uma prancheta conferida",
};
