import type { HardLimit, LimitMode } from "@mivo/shared/records/hard-limit";

/** Words by which people ask to be asked, in the three languages, without accents and in lower case. */
const ASKS_FIRST = new RegExp(
  [
    "heads?[- ]?up",
    "(?:tell|warn|notify|inform|alert|ping) me (?:before|first|when|if)",
    "let me know (?:before|first|when|if)",
    "ask (?:me )?(?:before|first)",
    "ask me (?:if|whether)",
    "(?:check|confirm|clear it) with me",
    "without (?:asking|telling|warning|notifying|informing|checking)",
    "get my (?:ok|okay|approval|permission)",

    "(?:me|nos) (?:avis(?:a|e|ar)|inform(?:a|e|ar)|alert(?:a|e|ar)|pergunt(?:a|e|ar)|consult(?:a|e|ar)|notifi(?:ca|que|car))",
    "(?:avis|inform|alert|consult|pergunt)[ae][- ]me",
    "(?:aviso|alerta) previo",
    "confirm[ea] comigo",
    "sem (?:me )?(?:avisar|perguntar|consultar|informar|alertar|pedir)",
    "peca (?:a )?(?:minha )?(?:permissao|autorizacao|confirmacao|aprovacao)",
    "pergunt(?:e|a|ar) antes",

    "gi (?:meg )?(?:beskjed|et varsel|varsel)",
    "si (?:fra|ifra)",
    "varsle meg",
    "sp[oø]r (?:meg|f[oø]rst|om lov)",
    "be (?:meg )?om (?:lov|tillatelse|godkjenning)",
    "(?:sjekk|bekreft|avklar) med meg",
    "uten a (?:sp[oø]rre|si fra|gi beskjed|varsle)",
    "forhandsvarsel",
  ]
    .map((words) => `\\b(?:${words})\\b`)
    .join("|"),
);

/** Whether a new limit refuses or asks the person first, by how they have put it. */
export function limitModeFromText(text: string): LimitMode {
  const plain = text
    .normalize("NFD")
    .replace(/\p{Diacritic}/gu, "")
    .toLowerCase();
  return ASKS_FIRST.test(plain) ? "ask_first" : "enforced";
}

/** A limit with another text. It goes on as it was, unless the new words say otherwise. */
export function withText({ text: before, mode }: HardLimit, text: string): Pick<HardLimit, "text" | "mode"> {
  const wanted = limitModeFromText(text);
  return { text, mode: wanted === limitModeFromText(before) ? mode : wanted };
}
