/*
 * Brazilian Portuguese product summary and description. The type import ties both entries to the
 * English packaging catalog and is erased at run time.
 */
import type { EN_PACKAGING } from "../en/packaging";
import type { Translation } from "../join";

export const PT_PACKAGING: Translation<typeof EN_PACKAGING> = {
  "packaging.summary": "Um colega de equipe de IA que faz o trabalho",
  "packaging.description":
    "Diga o que você precisa, como organizar suas notas fiscais, e o Mivo faz o trabalho. Ele usa o Claude ou o ChatGPT que você já assina, não exige programar e pergunta antes de qualquer coisa arriscada.",
};
