/** Common parts of the printed transport documents. */
import type { Block } from "../../../src/modules/reports/shared/layout.ts";

/** The head of a document: issuer, title and QR code. */
export const head = (title: string, words: string): Block => ({
  box: true,
  columns: [
    {
      width: 5,
      content: [
        { text: "{emitente.nome}", bold: true, size: 10 },
        { text: "CNPJ {emitente.cpfCnpj|cpfCnpj}  IE {emitente.ie}", size: 7 },
        { text: "{emitente.endereco}", size: 7 },
        { text: "{emitente.cidade}  {emitente.telefone}", size: 7 },
      ],
    },
    {
      width: 3,
      content: [
        { text: title, bold: true, size: 12, align: "center" },
        { text: words, size: 6, align: "center" },
        { text: "Nº {numero}  Série {serie}", size: 11, align: "center", bold: true },
        { text: "{emissao}", size: 7, align: "center" },
      ],
    },
    { width: 2, content: [{ when: "qrCode", qrcode: "{qrCode}", width: 22, align: "center" }] },
  ],
});
