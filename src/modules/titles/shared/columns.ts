/*
 * Describes the columns by which titles are exchanged with table files, and interprets what an
 * imported line says. Most columns come from `titleFields`, with extra headings under which other
 * programs store the same thing; the import list adds two that need the wider `ImportedTitle`. A
 * column's `write` puts the cell's text into the record and returns a message if it cannot.
 * `openAmount` and `checkTwins` work on records that the columns have already filled.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { plainWord, type TableColumn, tableColumns, type TableLine } from "../../../core/fields/table.ts";
import { toDayTimestamp } from "../../../core/format/dates.ts";
import { readDate } from "../../../core/format/typedDate.ts";
import { readNumber } from "../../../core/format/numbers.ts";
import { isForeign } from "../../../core/money/currencies.ts";
import { fromCents, toCents } from "../../../core/money/money.ts";
import { readDocument } from "../../people/shared/columns.ts";
import { situationText, titleFields } from "./fields.ts";

/** A title as files bring it. */
export interface ImportedTitle extends ContasJson {
  /** In the register, for people of one name. */
  pessoaCodigo?: string;
}

/** What files of titles hold. */
export const titleColumns: TableColumn<ContasJson>[] = tableColumns<ContasJson, typeof titleFields>(titleFields, {
  numero: { write: undefined },
  descricao: { aliases: ["Histórico"] },
  pessoaNome: {
    required: true,
    aliases: ["Cliente", "Fornecedor", "Nome", "Nome do cliente", "Nome do fornecedor", "Sacado", "Razão social"],
  },
  pessoaCpfCnpj: {
    aliases: ["CPF", "CNPJ", "Documento da pessoa"],
    // Returning a text reports a problem, and the document then stays unset.
    write: (title, text) => {
      const document = readDocument(text);
      if (!document) return `o CPF/CNPJ "${text}" não é válido`;
      title.pessoaCpfCnpj = document;
    },
  },
  valor: {
    required: true,
    unless: ["divida"],
    aliases: ["Valor da conta", "Valor da parcela", "Valor do documento", "Valor do título", "Valor original", "Total"],
  },
  tipoMoeda: {
    aliases: ["Moeda da conta"],
    // Any foreign currency is written as "Dólar", everything else as "Real".
    read: ({ tipoMoeda }) => (isForeign(tipoMoeda) ? "Dólar" : "Real"),
  },
  createdAt: { aliases: ["Data de emissão", "Data da venda", "Data da compra", "Data do documento"] },
  vencimento: { required: true, aliases: ["Data de vencimento", "Vence em", "Data"] },
  numDocumento: { aliases: ["Nº documento", "Número do título", "Duplicata", "Nota", "Nota fiscal"] },
  parcela: { aliases: ["Número da parcela"] },
  planoContaNome: { aliases: ["Categoria", "Conta contábil"] },
  centroCustoNome: {},
  tipoPagamento: {},
  chequeNomeTitular: {},
  chequeNumero: {},
  chequeAgencia: {},
  chequeCc: {},
  multaPercentual: {},
  jurosMesPercentual: {},
  obs: { aliases: ["Observações"] },
  situacao: {
    isOwn: true,
    aliases: ["Status"],
    read: situationText,
    // `void` keeps the assigned text from being returned, as it would pass for a problem message.
    // The same holds for the other short writers.
    write: (title, text) => void (title.situacao = text),
  },
  divida: { aliases: ["Saldo", "Saldo devedor", "Em aberto", "Valor em aberto", "Valor restante"] },
  totalPago: {
    isOwn: true,
    aliases: ["Valor pago", "Total pago", "Valor recebido", "Recebido"],
    // "R$ 50,00" is read as an amount once the sign is removed. If no number can be read, "S" or
    // "Sim" becomes "Pago" and anything else "Aberto", but only while no situation is set. A
    // status column read later still replaces it.
    write: (title, text) => {
      const paid = readNumber(text.replace("R$", ""));
      // Some programs only say whether it was paid.
      if (paid === null) title.situacao ??= /^s(im)?$/i.test(text) ? "Pago" : "Aberto";
      else title.totalPago = paid;
    },
  },
  dataHoraQuitacao: {
    isOwn: true,
    aliases: [
      "Data de quitação",
      "Data de pagamento",
      "Data da baixa",
      "Data de recebimento",
      "Pago em",
      "Recebido em",
    ],
    // "00/00/0000" is none.
    write: (title, text) => void (title.dataHoraQuitacao = toDayTimestamp(readDate(text))),
  },
});

/**
 * Kept apart from `titleColumns` because the code exists only on imported titles; `checkTwins`
 * uses it to tell namesakes apart.
 */
const code: TableColumn<ImportedTitle> = {
  key: "pessoaCodigo",
  caption: "Código da pessoa",
  aliases: ["Código do cliente", "Código do fornecedor"],
  read: ({ pessoaCodigo }) => pessoaCodigo,
  write: (title, text) => void (title.pessoaCodigo = text),
};

/** Some programs have the number under "Título", others what it is for. */
const heading: TableColumn<ImportedTitle> = {
  key: "titulo",
  caption: "Título",
  isOwn: true,
  // Gives nothing to write out, so the column matters for import only.
  read: () => undefined,
  // Digits with dots, slashes or hyphens, such as "123/4-1", are a document number; "Aluguel 05"
  // is a description. A value that is already there is kept.
  write: (title, text) => {
    if (/^[\d./-]+$/.test(text)) title.numDocumento ??= text;
    else title.descricao ??= text;
  },
};

export const titleImportColumns: TableColumn<ImportedTitle>[] = [...titleColumns, code, heading];

/**
 * The whole word must match, so "Paga" is over but "Parcialmente pago" is not. The stems have no
 * accents or capitals and rely on `plainWord` to remove them.
 */
const isOver = (situation: string) =>
  /^(pag|quitad|baixad|liquidad|recebid|cancelad|estornad|renegociad|substituid|excluid)[oa]$/.test(
    plainWord(situation),
  );

/** What a file says is still owed; nothing if it only has the amount. Programs list what was paid or cancelled with the rest. */
export function openAmount({ valor = 0, divida, situacao, totalPago, dataHoraQuitacao }: ImportedTitle) {
  // The order matters: a stated debt wins even when it is 0, and a closed situation comes before
  // any sum.
  if (divida !== undefined) return divida;
  if (situacao && isOver(situacao)) return 0;
  // Subtracts in cents to avoid rounding errors: 100 with 30 paid leaves 70, and an overpaid title
  // leaves 0 instead of a negative debt.
  if (totalPago) return Math.max(0, fromCents(toCents(valor) - toCents(totalPago)));
  // A payment date alone means paid, but not against a stated situation; undefined leaves the
  // question open.
  return dataHoraQuitacao && !situacao ? 0 : undefined;
}

/** Two equal lines may be one title or two; only who knows them can say. */
export function checkTwins(lines: readonly TableLine<ImportedTitle>[]): void {
  const places = new Map<string, number>();
  for (const { line, record, problems } of lines) {
    const {
      pessoaNome,
      pessoaCpfCnpj,
      pessoaCodigo,
      vencimento,
      divida,
      valor = divida,
      numDocumento,
      parcela,
    } = record;
    // As JSON, neighbouring values cannot run into each other, and a missing member equals another
    // missing one. A different instalment or document number is enough to keep two lines apart.
    const key = JSON.stringify([pessoaNome, pessoaCpfCnpj, pessoaCodigo, vencimento, valor, numDocumento, parcela]);
    const first = places.get(key);
    if (first === undefined) places.set(key, line);
    else problems.push(`é igual à linha ${first}; se forem duas contas, dê a cada uma o seu número de documento`);
  }
}
