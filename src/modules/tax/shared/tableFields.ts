/** Fields of the fiscal tables, and the columns of their files. */
import type { CfopJson } from "#schema/cfop/cfop_pb.js";
import type { CfopEntradaJson } from "#schema/cfopentrada/cfopentrada_pb.js";
import type { NcmJson } from "#schema/ncm/ncm_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { type TableColumn, tableColumns } from "../../../core/fields/table.ts";
import { onlyNumber } from "../../../core/format/text.ts";
import { operations } from "./cfops.ts";

/**
 * as const keeps type as the literal "boolean"; without it the property would widen to string.
 */
const flag = (caption: string) => ({ caption, type: "boolean" }) as const;
const percent = (caption: string) => ({ caption, type: "%" }) as const;

/**
 * cfopColumns finds its yes-or-no columns by the names used here: a new key that starts with
 * valido or operacao becomes a column of the file too.
 */
export const cfopFields = {
  [OF]: "cfop.Cfop",
  codigo: { caption: "Código" },
  descricao: { caption: "Descrição" },
  aplicacao: { caption: "Aplicação" },
  categoria: { caption: "Categoria" },
  tipoOperacao: { caption: "Tipo Operação", options: operations.map(({ value, text }) => ({ value, label: text })) },
  foraDoEstado: flag("Fora do estado?"),
  operacaoComExterior: flag("Operação com o exterior"),
  validoNfe: flag("NF-e"),
  validoNfce: flag("NFC-e"),
  validoCte: flag("CT-e"),
  validoCteOs: flag("CT-e OS"),
  validoServicoComunicacao: flag("Serviço de comunicação"),
  validoRetencaoIcmsTransporte: flag("Retenção de ICMS no transporte"),
  validoDevolucao: flag("Devolução"),
  validoRetornoMercadoria: flag("Retorno de mercadoria"),
  validoTransferencia: flag("Transferência"),
  validoVenda: flag("Venda"),
  validoAnulacao: flag("Anulação"),
  validoRemessa: flag("Remessa"),
  validoOperacaoCombustivel: flag("Combustível"),
} satisfies Fields<CfopJson>;

export const entryFields = {
  [OF]: "cfopentrada.CfopEntrada",
  sufixo: { caption: "Sufixo" },
  descricao: { caption: "Operação do emitente" },
  sufixoEntrada: { caption: "Entrada" },
  sufixoUsoConsumo: { caption: "Uso e consumo" },
  icmsCst: { caption: "CST" },
  icmsCsosn: { caption: "CSOSN" },
  padrao: { caption: "Origem" },
} satisfies Fields<CfopEntradaJson>;

/**
 * ncmColumns takes the code, the description and the rates from here, and ibptColumns adds the two
 * dates. descontinuado and cests are named in neither.
 */
export const ncmFields = {
  [OF]: "Ncm",
  codigo: { caption: "NCM" },
  descricao: { caption: "Descrição" },
  aliquotaFederal: percent("Federal"),
  aliquotaFederalImportados: percent("Federal, importados"),
  aliquotaEstadual: percent("Estadual"),
  aliquotaMunicipal: percent("Municipal"),
  inicioVirgencia: { caption: "Início da vigência", type: "date" },
  fimVirgencia: { caption: "Fim da vigência", type: "date" },
  descontinuado: flag("Revogado"),
  cests: { caption: "CEST" },
} satisfies Fields<NcmJson>;

/** A code of digits alone. Spreadsheets take the zeros in front away. */
function codeColumn<Row extends { codigo?: string }>(length: number): Partial<TableColumn<Row>> {
  return {
    required: true,
    // Gives back a message and leaves the row as it was when the text is refused; gives nothing
    // back when the code is stored.
    write: (row, text) => {
      // For a length of 8, "1012100" becomes "01012100"; for 4, "5.102" becomes "5102".
      const code = onlyNumber(text).padStart(length, "0");
      // Tests the digits before padding as well, or an empty cell would become 00000000. Padding
      // does not cut, so a code that is too long still shows by its length. Letters are looked for
      // in the raw text, since onlyNumber would drop them and let "5102a" through.
      if (!onlyNumber(text) || code.length !== length || /[a-z]/i.test(text))
        return `o código "${text}" não tem ${length} dígitos`;
      row.codigo = code;
    },
  };
}

/**
 * tipoOperacao does not start with operacao, so it is listed by hand; foraDoEstado fits neither
 * prefix and is named in the filter. codeColumn adds required and write to the code.
 */
export const cfopColumns: TableColumn<CfopJson>[] = tableColumns(cfopFields, {
  codigo: { aliases: ["CFOP", "Código CFOP"], ...codeColumn<CfopJson>(4) },
  descricao: { required: true, aliases: ["Descrição CFOP", "Natureza da operação"] },
  aplicacao: {},
  categoria: {},
  tipoOperacao: {},
  ...Object.fromEntries(
    Object.keys(cfopFields)
      .filter((name) => name === "foraDoEstado" || name.startsWith("valido") || name.startsWith("operacao"))
      .map((name) => [name, {}]),
  ),
});

/**
 * The description is required here; ibptColumns reuses these columns and lifts that.
 */
export const ncmColumns: TableColumn<NcmJson>[] = tableColumns(ncmFields, {
  codigo: { aliases: ["Código", "Código NCM", "Codigo"], ...codeColumn<NcmJson>(8) },
  descricao: { required: true, aliases: ["Descrição NCM", "Nome", "Descrição da mercadoria"] },
  aliquotaFederal: { aliases: ["nacionalfederal", "Alíquota federal", "Federal nacional"] },
  aliquotaFederalImportados: { aliases: ["importadosfederal", "Alíquota federal importados"] },
  aliquotaEstadual: { aliases: ["Alíquota estadual"] },
  aliquotaMunicipal: { aliases: ["Alíquota municipal"] },
});

/** A line of the published table of rates, which also names services, and exceptions within a code. */
export interface RatesRow extends NcmJson {
  /**
   * True once Ex or Tipo holds something other than zero; the line is marked, not refused.
   */
  isBeside?: boolean;
}
const beside = (key: string, caption: string): TableColumn<RatesRow> => ({
  key,
  caption,
  isOwn: true,
  read: () => undefined,
  // The ||= keeps what the other column found: Tipo "1" is not undone by Ex "0". An empty cell
  // counts as 0, while text that is no number gives NaN and marks the line. void keeps the flag
  // from being returned where a write gives back a message.
  write: (row, text) => void (row.isBeside ||= Number(text) !== 0),
});

/** What it says about codes that are there already is their rates alone. */
export const ibptColumns: TableColumn<RatesRow>[] = [
  beside("ex", "Ex"),
  beside("tipo", "Tipo"),
  ...ncmColumns.map((column) => (column.key === "descricao" ? { ...column, required: false } : column)),
  ...tableColumns<NcmJson, typeof ncmFields>(ncmFields, {
    inicioVirgencia: { aliases: ["vigenciainicio", "Vigência início"] },
    fimVirgencia: { aliases: ["vigenciafim", "Vigência fim"] },
  }),
];

export interface CestRow {
  codigo?: string;
  cest?: string;
}

export const cestColumns: TableColumn<CestRow>[] = [
  {
    key: "codigo",
    caption: "NCM",
    aliases: ["Código NCM", "NCM/SH"],
    read: ({ codigo }) => codigo,
    ...codeColumn<CestRow>(8),
  },
  {
    key: "cest",
    caption: "CEST",
    aliases: ["Código CEST"],
    required: true,
    read: ({ cest }) => cest,
    // Pads to seven digits: "01.001.00" and "100100" both give "0100100". An empty cell is
    // refused, or its padding would pass for the code 0000000.
    write: (row, text) => {
      const code = onlyNumber(text).padStart(7, "0");
      if (!onlyNumber(text) || code.length !== 7) return `o CEST "${text}" não tem 7 dígitos`;
      row.cest = code;
    },
  },
];
