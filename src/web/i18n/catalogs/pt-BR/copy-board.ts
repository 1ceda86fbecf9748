/*
 * Sample text in Brazilian Portuguese for a board that previews permission requests and how labels
 * stretch between languages.
 */
import type { EN_COPY_BOARD } from "../en/copy-board";
import type { Translation } from "../join";

/**
 * The plainPreview value is a single string whose \n escapes separate a bold heading from two list
 * items, so the asterisks, hyphens and breaks are part of the sample. The permission body quotes
 * the label "Mostrar detalhes" as literal text.
 */
export const PT_COPY_BOARD: Translation<typeof EN_COPY_BOARD> = {
  "copyBoard.permission.title": "Pedido de permissão",
  "copyBoard.permission.body":
    "Botões, cores e prévia são iguais em todos os pedidos; só a frase muda. O pedido original fica recolhido em Mostrar detalhes.",
  "copyBoard.permission.file1": "Contrato de fornecimento Northwind (cópia).pdf",
  "copyBoard.permission.file2": "NDA Fabrikam 2023 (cópia).pdf",
  "copyBoard.permission.file3": "SLA Contoso antigo.docx",
  "copyBoard.permission.plainFile": "Proposta.md",
  "copyBoard.permission.plainFolder": "Clientes",
  "copyBoard.permission.plainPreview":
    "**Proposta Northwind**\n- Entrega em duas semanas\n- Preço conforme combinado em maio",
  "copyBoard.expansion.title": "Expansão de texto: en, pt-BR, nb-NO",
  "copyBoard.expansion.body":
    "Botões, selos e etiquetas se ajustam ao texto. A região define os formatos de data, hora e número.",
};
