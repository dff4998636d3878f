/** Service codes and operation indicators: their fields, and the columns of their files. */
import type { IndOperacaoJson } from "#schema/nfseindoperacao/nfseindoperacao_pb.js";
import type { ServicoJson } from "#schema/nfseservico/nfseservico_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { type TableColumn, tableColumns } from "../../../core/fields/table.ts";
import { onlyNumber } from "../../../core/format/text.ts";

export const serviceCodeFields = {
  [OF]: "nfseservico.Servico",
  codigo: { caption: "Código" },
  nome: { caption: "Nome" },
  codigoNacional: { caption: "Código nacional" },
  "listaNacional.codigoTributacaoNacional": { caption: "Código de tributação nacional" },
  "listaNacional.item": { caption: "Item" },
  "listaNacional.subitem": { caption: "Subitem" },
  "listaNacional.desdobroNacional": { caption: "Desdobro nacional" },
  codigoTributacaoMunicipal: { caption: "Código de tributação municipal" },
  "nbs.codigo": { caption: "NBS" },
  "nbs.descricao": { caption: "Descrição da NBS" },
  cnaes: { caption: "CNAEs" },
  padrao: { caption: "Vem com o sistema", type: "boolean" },
} satisfies Fields<ServicoJson>;

export const indicatorFields = {
  [OF]: "nfseindoperacao.IndOperacao",
  codigoIndop: { caption: "Código" },
  descricao: { caption: "Descrição" },
  localFornecimento: { caption: "Onde a operação conta" },
  padrao: { caption: "Vem com o sistema", type: "boolean" },
} satisfies Fields<IndOperacaoJson>;

/** Spreadsheets take the zeros in front away. */
const padded = (text: string | undefined, length: number) => onlyNumber(text) && onlyNumber(text).padStart(length, "0");

/** The row with its codes whole: any of them says what the others are. */
export function wholeServiceCode(row: ServicoJson): ServicoJson {
  const { item, subitem, desdobroNacional, codigoTributacaoNacional } = row.listaNacional ?? {};
  const parts =
    padded(item, 2) && padded(subitem, 2)
      ? padded(item, 2) + padded(subitem, 2) + (padded(desdobroNacional, 2) || "01")
      : "";
  const codigo = padded(row.codigo, 4);
  const national = padded(codigoTributacaoNacional, 6) || parts || (codigo && `${codigo}01`);
  return {
    ...row,
    codigo: codigo || national.slice(0, 4),
    codigoNacional: national,
    listaNacional: {
      item: national.slice(0, 2),
      subitem: national.slice(2, 4),
      desdobroNacional: national.slice(4),
      codigoTributacaoNacional: national,
    },
  };
}

const part = (name: "listaNacional" | "nbs", key: string): Partial<TableColumn<ServicoJson>> => ({
  write: (row, text) => void (row[name] = { ...row[name], [key]: text }),
});

export const serviceCodeColumns: TableColumn<ServicoJson>[] = tableColumns<ServicoJson, typeof serviceCodeFields>(
  serviceCodeFields,
  {
    codigo: {
      caption: "CODIGO",
      required: true,
      write: (row, text) =>
        onlyNumber(text) ? void (row.codigo = padded(text, 4)) : `o código "${text}" não tem dígitos`,
    },
    nome: { caption: "NOME", required: true },
    cnaes: {
      caption: "CNAES",
      write: (row, text) => {
        const codes = text
          .split(/[|,;\s]+/)
          .filter(Boolean)
          .map((code) => padded(code, 7));
        if (codes.some((code) => code.length !== 7))
          return `os CNAEs "${text}" precisam ter 7 dígitos, com | entre eles`;
        row.cnaes = codes;
      },
    },
    "listaNacional.item": { caption: "ITEM", ...part("listaNacional", "item") },
    "listaNacional.subitem": { caption: "SUBITEM", ...part("listaNacional", "subitem") },
    "listaNacional.desdobroNacional": { caption: "DESDOBRO_NACIONAL", ...part("listaNacional", "desdobroNacional") },
    "listaNacional.codigoTributacaoNacional": {
      caption: "CODIGO_TRIBUTACAO_NACIONAL",
      ...part("listaNacional", "codigoTributacaoNacional"),
    },
    "nbs.codigo": { caption: "CODIGO_NBS", ...part("nbs", "codigo") },
    "nbs.descricao": { caption: "DESCRICAO_NBS", ...part("nbs", "descricao") },
    codigoTributacaoMunicipal: { caption: "CODIGO_TRIBUTACAO_MUNICIPAL" },
  },
);

export const indicatorColumns: TableColumn<IndOperacaoJson>[] = tableColumns<IndOperacaoJson, typeof indicatorFields>(
  indicatorFields,
  {
    codigoIndop: {
      required: true,
      aliases: ["cIndOp", "Código do indicador", "CODIGO_INDOP"],
      write: (row, text) => {
        const code = padded(text, 6);
        if (code.length !== 6) return `o código "${text}" não tem 6 dígitos`;
        row.codigoIndop = code;
      },
    },
    descricao: { required: true, aliases: ["Tipo de operação", "Nome"] },
    localFornecimento: { aliases: ["Local do fornecimento", "Local"] },
  },
);

export const SERVICE_TABLE_FILE = "modelo_servicos_unificados.csv";

/** What the model file holds: its captions and one service. */
export const serviceTableModel = [
  "CODIGO;NOME;CNAES;ITEM;SUBITEM;DESDOBRO_NACIONAL;CODIGO_TRIBUTACAO_NACIONAL;CODIGO_NBS;DESCRICAO_NBS;CODIGO_TRIBUTACAO_MUNICIPAL",
  "1401;Lubrificação, limpeza, lustração, revisão...;4520001|4520003|4520005;14;01;01;140101;1.2001.89.00;Serviços de manutenção e reparação de outros maquinários;",
].join("\n");
