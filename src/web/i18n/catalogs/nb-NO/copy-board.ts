/*
 * Supplies the Norwegian text for a board that shows off a permission dialog and text expansion
 * across en, pt-BR and nb-NO. The English table is imported as a type, so it shapes this one
 * without being loaded at run time.
 */
import type { EN_COPY_BOARD } from "../en/copy-board";
import type { Translation } from "../join";

/**
 * The preview value is Markdown in one string: each \n starts a new line, giving a bold heading
 * and two bullets. Dropping a \n would run a bullet into the text before it.
 */
export const NB_COPY_BOARD: Translation<typeof EN_COPY_BOARD> = {
  "copyBoard.permission.title": "Tillatelsesdialog",
  "copyBoard.permission.body":
    "Knapper, farger og forhåndsvisning er like for alle forespørsler; bare setningen endrer seg. Selve forespørselen ligger skjult bak Vis detaljer.",
  "copyBoard.permission.file1": "Northwind leveranseavtale (kopi).pdf",
  "copyBoard.permission.file2": "Fabrikam NDA 2023 (kopi).pdf",
  "copyBoard.permission.file3": "Contoso SLA gammel.docx",
  "copyBoard.permission.plainFile": "Tilbud.md",
  "copyBoard.permission.plainFolder": "Kunder",
  "copyBoard.permission.plainPreview":
    "**Tilbud til Northwind**\n- Levering om to uker\n- Pris som avtalt i mai",
  "copyBoard.expansion.title": "Tekstutvidelse: en, pt-BR, nb-NO",
  "copyBoard.expansion.body":
    "Knapper, merker og brikker tilpasser seg teksten. Regionen bestemmer formatet på datoer, klokkeslett og tall.",
};
