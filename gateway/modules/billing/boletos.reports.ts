/*
 * Lays out the printed boleto as data, on top of the shared `sheet`, and repeats one block of
 * boxed rows for each entry of `boletos`. Names in braces are fields to fill in, and the part
 * after a bar, such as `data` or `moeda`, names a format. The block runs from the bank and the
 * typeable line through amounts and instructions to the payer and ends with the barcode. Parts
 * with `when` depend on the field named there.
 */
import { sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * `content` stands after the spread of `sheet`, so it replaces one that `sheet` might bring.
 */
const reports: ReportDefinition[] = [
  {
    modulo: "boleto_impressao",
    nome: "Boleto",
    descricao: "Boleto em A4",
    categoria: "Financeiro",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          each: "boletos",
          content: [
            {
              space: 4,
              columns: [
                { label: "Banco", text: "{banco}", box: true },
                { label: "Linha digitável", text: "{linhaDigitavel}", bold: true, box: true, width: 5 },
              ],
            },
            {
              columns: [
                { label: "Beneficiário", text: "{empresa}", box: true, width: 2 },
                { label: "CNPJ", text: "{empresaCnpj|cpfCnpj}", box: true },
                { label: "Vencimento", text: "{vencimento|data}", bold: true, box: true },
              ],
            },
            {
              columns: [
                { label: "Nosso número", text: "{nossoNumero}", box: true },
                { label: "Documento", text: "{numero}", box: true },
                { label: "Emissão", text: "{emissao|data}", box: true },
                { label: "Valor", text: "{valor|moeda}", bold: true, box: true },
              ],
            },
            { label: "Referente a", text: "{descricao}", box: true },
            { when: "instrucoes", label: "Instruções", text: "{instrucoes}", box: true },
            { when: "instrucoesCarteira", text: "{instrucoesCarteira}", box: true },
            {
              columns: [
                { label: "Pagador", text: "{pessoaNome}", box: true, width: 2 },
                { label: "CPF/CNPJ", text: "{pessoaCpfCnpj|cpfCnpj}", box: true },
              ],
            },
            { barcode: "ITF:{codigoBarras}", width: 103, height: 13, space: 4 },
          ],
        },
      ],
    },
  },
];
export default reports;
