/*
 * Defines the printed form of a legal document as a single report template. The shared sheet
 * settings are spread first, so the `content` given here takes the place of any they hold. The
 * title, the parties, the lines of text and the place follow in that order.
 */
import { sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const reports: ReportDefinition[] = [
  {
    modulo: "juridico_documento",
    nome: "DocumentoJuridico",
    descricao: "Contrato, aditivo ou distrato",
    categoria: "Jurídico",
    padrao: true,
    template: {
      ...sheet,
      content: [
        { text: "{titulo}", bold: true, size: 14, align: "center" },
        { each: "partes", content: [{ space: 3, text: "{texto}" }] },
        {
          each: "linhas",
          content: [
            { when: "cabeca", space: 4, text: "{cabeca}", bold: true },
            { when: "texto", space: 2, text: "{texto}" },
            { when: "celulas", space: 2, text: "{celulas}" },
          ],
        },
        { space: 8, text: "{local}" },
      ],
    },
  },
];
export default reports;
