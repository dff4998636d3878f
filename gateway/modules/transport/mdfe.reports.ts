/*
 * Lays out the printed A4 sheet of a manifest as plain data, without any logic of its own. Names
 * in braces and the rows of each table refer to keys of the data that damdfeData builds, which the
 * print call in mdfe.rules.ts hands over together with the report's module. A key renamed on one
 * side therefore has to be renamed on the other.
 */
import { cell, heading, row } from "../reports/shared/cells.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";
import { head } from "./sheets.ts";

/**
 * Blocks with `when` name the field they depend on, such as the barcode on chave, or the closing
 * and cancelling lines on their own texts. The column widths of each table add up to 100: 16 + 8 +
 * 36 + 20 + 20 for the vehicles, 70 + 30 for the drivers and 30 + 10 + 60 for the documents. Widen
 * one column only by narrowing another.
 */
const sheet: ReportDefinition = {
  modulo: "mdfe_impressao_damdfe",
  nome: "DAMDFE",
  descricao: "DAMDFE em A4",
  categoria: "Fiscal",
  padrao: true,
  template: {
    page: { size: "A4", fontSize: 8 },
    content: [
      head("DAMDFE", "Documento Auxiliar do Manifesto Eletrônico de Documentos Fiscais"),
      { text: "{aviso}", bold: true, size: 12, align: "center", color: "#b00020", space: 1 },
      { when: "chave", barcode: "{chave}", height: 12, align: "center" },
      row(cell("Chave de acesso", "{chave}", 5), cell("Protocolo de autorização", "{protocolo}", 3)),
      row(
        cell("UF de carregamento", "{ufCarregamento}"),
        cell("UF de descarregamento", "{ufDescarregamento}"),
        cell("Percurso", "{percurso}", 2),
        cell("Tipo de emitente", "{tipoEmitente}", 3),
      ),
      row(
        cell("Quantidade de NF-e", "{qNfe}"),
        cell("Quantidade de CT-e", "{qCte}"),
        cell("Valor da carga", "{valor}", 1, { bold: true }),
        cell("Peso bruto", "{peso}", 1, { bold: true }),
        cell("CIOT", "{ciot}"),
      ),
      heading("VEÍCULOS"),
      {
        table: {
          rows: "veiculos",
          columns: [
            { title: "Placa", value: "{placa}", width: 16 },
            { title: "UF", value: "{uf}", width: 8 },
            { title: "Tipo", value: "{tipo}", width: 36 },
            { title: "Capacidade", value: "{capacidade}", width: 20, align: "right" },
            { title: "RNTRC", value: "{rntrc}", width: 20 },
          ],
        },
      },
      heading("CONDUTORES"),
      {
        table: {
          rows: "condutores",
          columns: [
            { title: "Nome", value: "{nome}", width: 70 },
            { title: "CPF", value: "{cpf}", width: 30 },
          ],
        },
      },
      heading("CARREGAMENTO"),
      { text: "{carregamentos}", size: 8, box: true },
      heading("DOCUMENTOS POR LOCAL DE DESCARREGAMENTO"),
      {
        table: {
          rows: "documentos",
          columns: [
            { title: "Local", value: "{local}", width: 30 },
            { title: "Tipo", value: "{tipo}", width: 10 },
            { title: "Chave de acesso", value: "{chave}", width: 60 },
          ],
        },
      },
      { when: "obs", content: [heading("OBSERVAÇÕES"), { text: "{obs}", size: 7, box: true }] },
      { when: "encerramento", text: "{encerramento}", bold: true, space: 1.5 },
      { when: "cancelamento", text: "{cancelamento}", bold: true, space: 1.5 },
    ],
  },
};

/**
 * Exported as a list, so a further layout for manifests is added as another element.
 */
export default [sheet];
