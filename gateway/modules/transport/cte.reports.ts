/*
 * Lays out the DACTE, the printed sheet of a CT-e, as a template without values. Its blocks hold
 * placeholders in braces, which are filled from the data that the print call in cte.rules.ts gets
 * from `dacteData`. A name used here must therefore exist there too.
 */
import type { Block } from "../../../src/modules/reports/shared/layout.ts";
import { cell, heading, row } from "../reports/shared/cells.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";
import { head } from "./sheets.ts";

/**
 * `member` becomes the prefix of each placeholder: with "remetente", the first line under the
 * title reads `{remetente.nome}`. The data needs an object of that name with the same members for
 * each party. The part after the bar, as in `documento|cpfCnpj`, names a format.
 */
const party = (title: string, member: string): Block => ({
  box: true,
  width: 1,
  content: [
    { text: title, bold: true, size: 7 },
    { text: `{${member}.nome}`, size: 8 },
    { text: `{${member}.documento|cpfCnpj}  IE {${member}.ie}`, size: 7 },
    { text: `{${member}.endereco}`, size: 7 },
    { text: `{${member}.cidade}  {${member}.telefone}`, size: 7 },
  ],
});

/**
 * Inside a table, placeholders refer to the row: `{chave}` is the CT-e's own key at the top, but
 * the key of a carried document in the "documentos" table. Column widths are shares that add up to
 * 100, such as 70 and 30. `{valor|moeda}` is formatted by the template, while `{total}` and
 * `{receber}` name no format and print as the data gives them. Blocks with `when` depend on the
 * value they name, as not every CT-e has an "expedidor" or a correction.
 */
const sheet: ReportDefinition = {
  modulo: "cte_impressao_dacte",
  nome: "DACTE",
  descricao: "DACTE em A4",
  categoria: "Fiscal",
  padrao: true,
  template: {
    page: { size: "A4", fontSize: 8 },
    content: [
      head("DACTE", "Documento Auxiliar do Conhecimento de Transporte Eletrônico"),
      { text: "{aviso}", bold: true, size: 12, align: "center", color: "#b00020", space: 1 },
      { when: "chave", barcode: "{chave}", height: 12, align: "center" },
      row(cell("Chave de acesso", "{chave}", 5), cell("Protocolo", "{protocolo}", 2)),
      row(
        cell("Tipo do CT-e", "{tipo}"),
        cell("Tipo do serviço", "{servico}"),
        cell("Modal", "{modal}"),
        cell("CFOP e natureza da operação", "{cfop}", 3),
      ),
      row(cell("Início da prestação", "{inicio}"), cell("Fim da prestação", "{fim}"), cell("RNTRC", "{rntrc}")),
      { columns: [party("REMETENTE", "remetente"), party("DESTINATÁRIO", "destinatario")] },
      { when: "expedidor.nome", columns: [party("EXPEDIDOR", "expedidor")] },
      { when: "recebedor.nome", columns: [party("RECEBEDOR", "recebedor")] },
      row(
        cell("Tomador do serviço ({tomador.papel})", "{tomador.nome}", 4),
        cell("CPF / CNPJ", "{tomador.documento|cpfCnpj}", 2),
      ),
      heading("CARGA"),
      row(
        cell("Produto predominante", "{produto}", 3),
        cell("Valor da carga", "{valorCarga}"),
        cell("Peso bruto", "{peso}"),
        cell("Volumes", "{volumes}"),
      ),
      heading("COMPONENTES DO VALOR DA PRESTAÇÃO"),
      {
        table: {
          rows: "componentes",
          columns: [
            { title: "Componente", value: "{nome}", width: 70 },
            { title: "Valor", value: "{valor|moeda}", width: 30, align: "right" },
          ],
        },
      },
      row(
        cell("Total da prestação", "{total}", 1, { bold: true }),
        cell("A receber", "{receber}", 1, { bold: true }),
        cell("CST", "{cst}"),
        cell("Base do ICMS", "{base}"),
        cell("Alíquota", "{aliquota|percentual}"),
        cell("ICMS", "{icms}"),
      ),
      heading("DOCUMENTOS TRANSPORTADOS"),
      { table: { rows: "documentos", columns: [{ title: "Chave de acesso", value: "{chave}", width: 100 }] } },
      { when: "correcao", text: "{correcao}", bold: true, space: 1.5 },
      { when: "cancelamento", text: "{cancelamento}", bold: true, space: 1.5 },
      { when: "observacao", content: [heading("OBSERVAÇÕES"), { text: "{observacao}", size: 7, box: true }] },
    ],
  },
};

/**
 * Exported as a list, even with a single sheet.
 */
export default [sheet];
