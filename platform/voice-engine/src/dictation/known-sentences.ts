// The recogniser knows English alone. In other languages it can still tell a few sentences apart, whose words are written
// in the English sounds that come nearest.

interface KnownSentences {
  readonly sentences: readonly string[];
  /** How each word is said. */
  readonly sounds: Readonly<Record<string, string>>;
}

export const KNOWN_SENTENCES: Readonly<Record<string, KnownSentences>> = {
  "nb-NO": {
    sentences: [
      "Hei, kan du hjelpe meg?",
      "Vis meg hva du kan gjøre.",
      "Skriv en kort rapport om salget i går.",
      "Hva står i kalenderen min i dag?",
      "Lag en liste over filene i mappen.",
      "Send et sammendrag til teamet.",
    ],
    sounds: {
      hei: "HH AY",
      kan: "K AA N",
      du: "D UW",
      hjelpe: "Y EH L P AA",
      meg: "M EH G",
      vis: "V IY S",
      hva: "V AA",
      gjøre: "Y ER R AA",
      skriv: "S K R IY V",
      en: "EH N",
      kort: "K UH R T",
      rapport: "R AA P UH R T",
      om: "UW M",
      salget: "S AA L G AH T",
      i: "IY",
      går: "G OW R",
      står: "S T OW R",
      kalenderen: "K AA L AH N N EH R AH N",
      min: "M IY N",
      dag: "D AA G",
      lag: "L AA G",
      liste: "L IH S T AA",
      over: "UW V AH R",
      filene: "F IY L EH N AA",
      mappen: "M AA P AH N",
      send: "S EH N N",
      et: "EH T",
      sammendrag: "S AA M M AH N N R AA G",
      til: "T IY L",
      teamet: "T EH AA M AH T",
    },
  },
  "pt-BR": {
    sentences: [
      "Oi, você pode me ajudar?",
      "Mostre o que você sabe fazer.",
      "O que está na minha agenda hoje?",
      "Faça uma lista dos arquivos da pasta.",
      "Leia a nota e corrija os erros.",
    ],
    sounds: {
      oi: "OW IH",
      você: "V OW S EH",
      pode: "P AO JH IY",
      me: "M IY",
      ajudar: "AA ZH UW D AA R",
      mostre: "M AO S T R IY",
      o: "AO",
      que: "K IY",
      sabe: "S AA B IY",
      fazer: "F AA Z EH R",
      está: "EH S T AA",
      na: "N AA",
      minha: "M IY N Y AE",
      agenda: "AA ZH EY NG D AE",
      hoje: "OW ZH IY",
      faça: "F AA S AE",
      uma: "UW M AE",
      lista: "L IY S T AE",
      dos: "D UH S",
      arquivos: "AA R AH K IY V UH S",
      da: "D AA",
      pasta: "P AA S T AE",
      leia: "L EY AE",
      a: "AA",
      nota: "N AO T AE",
      e: "EH",
      corrija: "K OW HH IY ZH AE",
      os: "UH S",
      erros: "EH HH UH S",
    },
  },
};

/** A sentence as the recogniser gives it: its words alone. */
const wordsOf = (sentence: string): string =>
  (sentence.toLowerCase().match(/[\p{L}\p{M}]+/gu) ?? []).join(" ");

export const grammarOf = ({ sentences }: KnownSentences): string =>
  `#JSGF V1.0;\ngrammar known;\npublic <known> = ${sentences.map(wordsOf).join(" | ")};\n`;

export const dictionaryOf = ({ sounds }: KnownSentences): string =>
  Object.entries(sounds)
    .map(([word, sound]) => `${word} ${sound}\n`)
    .join("");

/** The sentence as it is written. */
export const writtenForm = ({ sentences }: KnownSentences, heard: string): string | undefined =>
  sentences.find((sentence) => wordsOf(sentence) === heard);
