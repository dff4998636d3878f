/** Files exchanged with the bank about boletos (CNAB 400): lines of 400 columns. */
import type { BoletoJson } from "#schema/boleto/boleto_pb.js";
import type { CarteiraJson } from "#schema/carteira/carteira_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { toCents, type Cents } from "../../../src/core/money/money.ts";

const WIDTH = 400;
const plain = (text = "") =>
  text
    .normalize("NFD")
    .replace(/[^\x20-\x7e]/g, "")
    .toUpperCase();
const shortDay = (day: Day) => day.slice(8, 10) + day.slice(5, 7) + day.slice(2, 4);

/** Codes of the instructions in a remittance. */
const REGISTER = 1;
const END = 2;

/** Builds a line from values at their columns, counted from 1. Numbers are padded with zeros, texts with blanks. */
function line(fields: [at: number, length: number, value: string | number][]): string {
  const columns = Array<string>(WIDTH).fill(" ");
  for (const [at, length, value] of fields) {
    const text =
      typeof value === "number"
        ? String(value).padStart(length, "0").slice(-length)
        : plain(value).padEnd(length).slice(0, length);
    columns.splice(at - 1, length, ...text);
  }
  return columns.join("");
}

export const written = (lines: string[]): string =>
  Buffer.from(`${lines.join("\r\n")}\r\n`, "latin1").toString("base64");

export function remittance(
  { banco = "", convenio = "", numero = "" }: CarteiraJson,
  company: string,
  fileNumber: number,
  boletos: readonly BoletoJson[],
  /** Boletos that were cancelled, so that the bank must take no more money for them. */
  ended: readonly BoletoJson[],
  day: Day,
): string[] {
  return [
    line([
      [1, 1, 0],
      [2, 1, 1],
      [3, 7, "REMESSA"],
      [10, 2, 1],
      [12, 15, "COBRANCA"],
      [27, 20, Number(onlyNumber(convenio) || 0)],
      [47, 30, company],
      [77, 3, Number(banco)],
      [95, 6, shortDay(day)],
      [111, 7, fileNumber],
      [395, 6, 1],
    ]),
    ...[...boletos, ...ended].map((boleto, index) =>
      line([
        [1, 1, 1],
        [22, 3, Number(onlyNumber(numero) || 0)],
        [38, 25, boleto.id ?? ""],
        // Fine in hundredths of a percent, and interest in cents for each day of delay.
        [66, 1, boleto.multaPercentual ? 2 : 0],
        [67, 4, Math.round(Number(boleto.multaPercentual ?? 0) * 100)],
        [71, 12, Number(boleto.nossoNumero)],
        [109, 2, index < boletos.length ? REGISTER : END],
        [111, 10, String(boleto.numero)],
        [121, 6, shortDay(dayOf(boleto.vencimento!))],
        [127, 13, toCents(boleto.valor)],
        [140, 3, Number(banco)],
        [151, 6, shortDay(dayOf(boleto.emissao!))],
        [174, 6, boleto.descontoValor ? shortDay(dayOf(boleto.descontoAte!)) : 0],
        [180, 13, toCents(boleto.descontoValor)],
        [161, 13, Math.round((toCents(boleto.valor) * Number(boleto.jurosMesPercentual ?? 0)) / 100 / 30)],
        [219, 2, (boleto.pessoaCpfCnpj ?? "").replace(/\W/g, "").length > 11 ? 2 : 1],
        [221, 14, (boleto.pessoaCpfCnpj ?? "").replace(/\W/g, "").padStart(14, "0")],
        [235, 40, boleto.pessoaNome ?? ""],
        [395, 6, index + 2],
      ]),
    ),
    line([
      [1, 1, 9],
      [395, 6, boletos.length + ended.length + 2],
    ]),
  ];
}

export interface ReturnLine {
  /** The company's id of the boleto, as sent in the remittance; some banks leave it out. */
  boletoId: string;
  nossoNumero: string;
  /** Code of what happened: "02" registered, "03" rejected, "06" paid, "09" written off. */
  occurrence: string;
  day: Day;
  paid: Cents;
  reason: string;
  /** What the boleto itself says: the debt's document, when it was due, and how much it asked for. */
  document?: string;
  due?: Day;
  value?: Cents;
}

export const returned = (bank: string, lines: readonly ReturnLine[], day: Day): string[] => [
  line([
    [1, 1, 0],
    [2, 1, 2],
    [3, 7, "RETORNO"],
    [10, 2, 1],
    [12, 15, "COBRANCA"],
    [77, 3, Number(bank)],
    [95, 6, shortDay(day)],
    [395, 6, 1],
  ]),
  ...lines.map((entry, index) =>
    line([
      [1, 1, 1],
      [38, 25, entry.boletoId],
      [71, 12, Number(entry.nossoNumero)],
      [109, 2, Number(entry.occurrence)],
      [111, 6, shortDay(entry.day)],
      [117, 10, entry.document ?? ""],
      [147, 6, entry.due ? shortDay(entry.due) : 0],
      [153, 13, entry.value ?? 0],
      [254, 13, entry.paid],
      [319, 40, entry.reason],
      [395, 6, index + 2],
    ]),
  ),
  line([
    [1, 1, 9],
    [395, 6, lines.length + 2],
  ]),
];

const readDay = (text: string): Day => `20${text.slice(4, 6)}-${text.slice(2, 4)}-${text.slice(0, 2)}`;

/** Reads a return file of the bank; nothing if it is none. */
export function readReturn(content: string): { bank: string; lines: ReturnLine[] } | undefined {
  const lines = Buffer.from(content, "base64")
    .toString("latin1")
    .split(/\r?\n/)
    .filter((text) => text.trim());
  if (!lines[0]?.startsWith("02RETORNO")) return undefined;
  const entries = lines
    .filter((text) => text.startsWith("1"))
    .map((text) => ({
      boletoId: text.slice(37, 62).trim(),
      nossoNumero: text.slice(70, 82),
      occurrence: text.slice(108, 110),
      day: readDay(text.slice(110, 116)),
      paid: Number(text.slice(253, 266)) || 0,
      reason: text.slice(318, 358).trim(),
      document: text.slice(116, 126).trim(),
      due: /[1-9]/.test(text.slice(146, 152)) ? readDay(text.slice(146, 152)) : undefined,
      value: Number(text.slice(152, 165)) || 0,
    }));
  return { bank: lines[0].slice(76, 79), lines: entries };
}

/** Reads a remittance, as the bank does. */
export function readRemittance(content: string):
  | {
      bank: string;
      boletos: {
        boletoId: string;
        nossoNumero: string;
        isEnd: boolean;
        value: Cents;
        /** Let off until that day. */
        discount: { until: Day; value: Cents };
        document: string;
        name: string;
      }[];
    }
  | undefined {
  const lines = Buffer.from(content, "base64")
    .toString("latin1")
    .split(/\r?\n/)
    .filter((text) => text.trim());
  if (!lines[0]?.startsWith("01REMESSA")) return undefined;
  return {
    bank: lines[0].slice(76, 79),
    boletos: lines
      .filter((text) => text.startsWith("1"))
      .map((text) => ({
        boletoId: text.slice(37, 62).trim(),
        nossoNumero: text.slice(70, 82),
        isEnd: Number(text.slice(108, 110)) === END,
        value: Number(text.slice(126, 139)),
        discount: { until: readDay(text.slice(173, 179)), value: Number(text.slice(179, 192)) },
        document: text.slice(220, 234),
        name: text.slice(234, 274).trim(),
      })),
  };
}
