/**
 * Supplies English text for a permission prompt sample and a text expansion sample, keyed by flat
 * dotted names. The plainPreview value is Markdown, so its \n breaks and leading hyphens matter:
 * it renders as a bold heading followed by two list items.
 */
export const EN_COPY_BOARD = {
  "copyBoard.permission.title": "Permission prompt",
  "copyBoard.permission.body":
    "Buttons, colors and the preview stay the same for every request; only the sentence changes. The raw request stays closed behind Show details.",
  "copyBoard.permission.file1": "Northwind supply agreement (copy).pdf",
  "copyBoard.permission.file2": "Fabrikam NDA 2023 (copy).pdf",
  "copyBoard.permission.file3": "Contoso SLA old.docx",
  "copyBoard.permission.plainFile": "Proposal.md",
  "copyBoard.permission.plainFolder": "Clients",
  // Shown as Markdown.
  "copyBoard.permission.plainPreview":
    "**Northwind proposal**\n- Delivery in two weeks\n- Price as agreed in May",
  "copyBoard.expansion.title": "Text expansion: en, pt-BR, nb-NO",
  "copyBoard.expansion.body":
    "Buttons, badges and chips size to their label. Region sets date, time and number formats.",
} as const;
