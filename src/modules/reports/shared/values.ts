/** Places for values in the texts of a layout: "Pedido {numero}", "{pessoa.nome}", "{valorTotal|moeda}". */
import { formatDatetime, type DateValue } from "../../../core/format/dates.ts";
import { getCurrencySymbol } from "../../../core/format/numbers.ts";
import { toCents } from "../../../core/money/money.ts";
import { amountInWords } from "../../../core/money/words.ts";
import { LayoutError } from "./layout.ts";
import { formatCep, formatPhone, onlyCpfCnpj, onlyNumber } from "../../../core/format/text.ts";

/** Where a text looks for its values. An entry of a list has a position, and keeps to itself. */
export interface Scope {
  value: unknown;
  outer?: Scope;
  /** Position in its list, from 1. */
  position?: number;
}

/** What a layout has left to write: lists inside each other would make billions of pieces out of a page of data. */
let left = Infinity;

const LEAST = 300_000;

/** How much there is in the data: real reports grow with it, whatever layout they have. */
function sizeOf(data: unknown): number {
  let size = 0;
  const open = [data];
  while (open.length) {
    const value = open.pop();
    size += typeof value === "string" ? 1 + value.length / 64 : 1;
    if (isObject(value)) for (const name in value) open.push(value[name]);
  }
  return size;
}

/** Refuses a layout that writes out of all proportion to its data. */
export function inMeasure<Result>(data: unknown, write: () => Result): Result {
  const before = left;
  left = LEAST + 20 * sizeOf(data);
  try {
    return write();
  } finally {
    left = before;
  }
}

export function spend(pieces: number): void {
  left -= pieces;
  if (left < 0)
    throw new LayoutError(
      "O modelo repete demais os dados, e a página ficaria longa demais. Confira as listas dentro de outras listas.",
    );
}

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === "object" && value !== null;

/** A list in the middle of a path stands for its first entry. */
function step(value: unknown, name: string): unknown {
  const holder = Array.isArray(value) && !/^(\d+|length)$/.test(name) ? value[0] : value;
  return isObject(holder) && Object.hasOwn(holder, name) ? holder[name] : undefined;
}

const steps = new Map<string, string[]>();

function stepsOf(path: string): string[] {
  const parts = steps.get(path) ?? path.split(".");
  if (steps.size > 1000) steps.clear();
  steps.set(path, parts);
  return parts;
}

/** What entries of a list may name of the document around them without saying so. */
const COMMON = new Set(["org", "emitidoEm"]);

export function readValue(path: string, scope: Scope): unknown {
  if (path === ".") return scope.value;
  if (path === "#") return scope.position ?? scope.outer?.position;
  if (path.startsWith("..")) {
    let place: Scope | undefined = scope;
    while (place && place.position === undefined) place = place.outer;
    return place?.outer && readValue(path.slice(2), place.outer);
  }
  const parts = stepsOf(path);
  for (let place: Scope | undefined = scope; place; place = place.outer) {
    // Inner scopes hide outer ones, also with an empty value.
    if (step(place.value, parts[0]!) !== undefined) return parts.reduce(step, place.value);
    // Records travel without their defaults: an item without a discount must not show that of the whole order.
    if (place.position !== undefined && !COMMON.has(parts[0]!)) return undefined;
  }
  return undefined;
}

/** Says of a record why no sum counts it: "canceladas". */
export const LEFT_OUT = "foraDaSoma";

/** Members that amounts need for sums and currencies, whatever a layout names. */
export const BESIDE_AMOUNTS = [LEFT_OUT, "tipoMoeda", "caixaTipoMoeda", "cotacaoMoeda", "currency"];

/**
 * The currency of an amount, as the nearest record says that names one. Sales are counted in reais, whatever they were
 * agreed on in.
 */
export function currencyAt(path: string, scope: Scope): string {
  const own = path.includes(".") && readValue(`${path.slice(0, path.lastIndexOf("."))}.currency`, scope);
  if (typeof own === "string" && own) return own;
  for (let place: Scope | undefined = scope; place; place = place.outer) {
    if (step(place.value, "valorTotal") !== undefined) return "";
    const named = step(place.value, "caixaTipoMoeda") || step(place.value, "tipoMoeda");
    if (typeof named === "string" && named) return named;
  }
  return "";
}

export const isEmpty = (value: unknown): boolean =>
  value === undefined ||
  value === null ||
  value === "" ||
  value === false ||
  value === 0 ||
  value === "0" ||
  (isObject(value) && !(value instanceof Date) && Object.keys(value).length === 0);

/** The number behind a value; texts of whole numbers, as 64-bit fields travel, count too. */
export function numberOf(value: unknown): number | undefined {
  if (typeof value === "number") return Number.isFinite(value) ? value : undefined;
  return typeof value === "string" && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : undefined;
}

/** Rounds the written decimal, half away from zero: 1.005 becomes 1.01. Whole units of the last decimal. */
export function unitsOf(value: number, decimals: number): number {
  const size = Math.abs(value);
  // Very large and very small numbers write themselves with an exponent of their own.
  const units = /e/.test(String(size)) ? Math.round(size * 10 ** decimals) : Math.round(Number(`${size}e${decimals}`));
  return value < 0 && units > 0 ? -units : units;
}

const writers = new Map<string, Intl.NumberFormat>();

/** Caches number formats, which are slow to create. */
function writerOf(decimals: number, least: number): Intl.NumberFormat {
  const key = `${decimals} ${least}`;
  const known =
    writers.get(key) ??
    new Intl.NumberFormat("pt-BR", { minimumFractionDigits: least, maximumFractionDigits: decimals });
  writers.set(key, known);
  return known;
}

const writeNumber = (value: number, decimals: number, least = decimals): string =>
  writerOf(decimals, least).format(unitsOf(value, decimals) / 10 ** decimals);

function cpfCnpj(value: unknown): string {
  const text = onlyCpfCnpj(String(value ?? ""));
  if (text.length === 11) return text.replace(/^(...)(...)(...)(..)$/, "$1.$2.$3-$4");
  if (text.length === 14) return text.replace(/^(..)(...)(...)(....)(..)$/, "$1.$2.$3/$4-$5");
  return String(value ?? "");
}

interface Format {
  write: (value: unknown, currency?: string) => string;
  /** Of numbers: with so many decimals they are added up, and stand in a workbook. */
  decimals?: number;
  isMoney?: boolean;
  /** The text depends on the currency. */
  hasCurrency?: boolean;
}

const numeric = (decimals: number, write: (value: number, currency?: string) => string, isMoney = false): Format => ({
  decimals,
  isMoney,
  hasCurrency: isMoney,
  write: (value, currency) => {
    const number = numberOf(value);
    return number === undefined ? String(value ?? "") : write(number, currency);
  },
});

const date = (pattern: string): Format => ({ write: (value) => formatDatetime(value as DateValue, pattern) });

const formats: Record<string, Format> = {
  moeda: numeric(2, (value, currency) => `${getCurrencySymbol(currency)} ${writeNumber(value, 2)}`, true),
  // Of one unit: "R$ 12,50", "R$ 0,1275".
  preco: numeric(4, (value, currency) => `${getCurrencySymbol(currency)} ${writeNumber(value, 4, 2)}`, true),
  percentual: numeric(2, (value) => `${writeNumber(value, 2)}%`),
  // As many decimals as the quantity has: "2", "0,355".
  quantidade: numeric(4, (value) => writeNumber(value, 4, 0)),
  extenso: { hasCurrency: true, write: (value, currency) => amountInWords(toCents(numberOf(value)), currency) },
  data: date("DD/MM/YYYY"),
  dataHora: date("DD/MM/YYYY HH:mm"),
  hora: date("HH:mm"),
  mes: date("MM/YYYY"),
  cpfCnpj: { write: cpfCnpj },
  telefone: { write: (value) => formatPhone(String(value ?? "")) },
  cep: { write: (value) => formatCep(String(value ?? "")) },
  // Access keys of fiscal notes, in groups of four.
  chave: { write: (value) => onlyCpfCnpj(String(value ?? "")).replace(/(.{4})(?=.)/g, "$1 ") },
  digitos: { write: (value) => onlyNumber(String(value ?? "")) },
  maiusculas: { write: (value) => plain(value).toLocaleUpperCase("pt-BR") },
  simNao: { write: (value) => (isEmpty(value) ? "Não" : "Sim") },
};

/** "numero:3" has three decimals, "numero" two. */
export function findFormat(name: string): Format | undefined {
  const decimals = /^numero(?::([0-6]))?$/.exec(name);
  if (decimals) {
    const count = Number(decimals[1] ?? 2);
    return numeric(count, (value) => writeNumber(value, count));
  }
  return Object.hasOwn(formats, name) ? formats[name] : undefined;
}

/** A value without a format. */
function plain(value: unknown): string {
  if (Array.isArray(value)) return value.map(plain).filter(Boolean).join(", ");
  if (value === undefined || value === null || isObject(value)) return "";
  if (typeof value === "boolean") return value ? "Sim" : "Não";
  return typeof value === "number" ? writeNumber(value, 6, 0) : String(value);
}

/** What numbers a document counts nothing: "Pedido Nº 1234", not "1.234". */
const numbering = /(^|\.)(numero|serie|parcela)[^.]*$/;
const named = (value: unknown): string => (typeof value === "number" ? String(value) : plain(value));

// A path has neither blanks nor quotes, so the braces of a style sheet or of JSON are left alone.
const PLACE = /\{([\p{L}\d_.#$-]+)(?:\|([\w:]+))?\}/gu;

export interface Place {
  path: string;
  format: string;
}

/** The places in a text, in order. */
export const placesIn = (text: string): Place[] =>
  [...text.matchAll(PLACE)].map(([, path, format = ""]) => ({ path: path!, format }));

/** The one place that a text consists of; nothing when there is more in it. */
export function onlyPlace(text: string): Place | undefined {
  const [place] = placesIn(text);
  return place && text === `{${place.path}${place.format && `|${place.format}`}}` ? place : undefined;
}

type Part = string | { path: string; write: Format["write"]; hasCurrency?: boolean };

/** Texts of tables are written once for each row, and read once for all. */
const known = new Map<string, Part[]>();

function partsOf(text: string): Part[] {
  let parts = known.get(text);
  if (parts) return parts;
  parts = [];
  let end = 0;
  for (const { 0: whole, 1: path = "", 2: format = "", index } of text.matchAll(PLACE)) {
    if (index > end) parts.push(text.slice(end, index));
    const { write = numbering.test(path) ? named : plain, hasCurrency } = findFormat(format) ?? {};
    parts.push({ path, write, hasCurrency });
    end = index + whole.length;
  }
  if (end < text.length) parts.push(text.slice(end));
  if (known.size > 500) known.clear();
  known.set(text, parts);
  return parts;
}

/** The text with its values. Nobody is printed "undefined": what is missing leaves an empty place. */
export function fill(text: string, scope: Scope, change: (value: string) => string = (value) => value): string {
  let filled = "";
  for (const part of partsOf(text)) {
    if (typeof part === "string") filled += part;
    else {
      const value = readValue(part.path, scope);
      if (!isMissing(value))
        filled += change(part.write(value, part.hasCurrency ? currencyAt(part.path, scope) : undefined));
    }
  }
  spend(1 + text.length / 16 + filled.length / 64);
  return filled;
}

const isMissing = (value: unknown) => value === undefined || value === null || value === "";
