/** Reads the statement files of banks: OFX, CNAB 240, and tables with date, text and amount. */
import type { ImportErrorJson, OrigemJson } from "#schema/conciliacao/conciliacao_pb.js";
import { readNumber } from "../../../src/core/format/numbers.ts";
import { toCents, type Cents } from "../../../src/core/money/money.ts";

export interface StatementLine {
  /** In the file, counted from 1. */
  line: number;
  /** "2026-12-23" */
  day: string;
  amount: Cents;
  text: string;
  /** The bank's id of the line; some repeat it. */
  bankId: string;
}

export interface Statement {
  origin: OrigemJson;
  /** Digits of the account that the file names. */
  account: string;
  lines: StatementLine[];
  errors: ImportErrorJson[];
  balance?: { amount: Cents; day: string };
}

/** Banks write UTF-8 or windows-1252, whatever the file's head says. */
export function decodeStatement(base64: string): string {
  const bytes = Buffer.from(base64, "base64");
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("windows-1252").decode(bytes);
  }
}

const digits = (text = "") => text.replace(/\D/g, "").replace(/^0+/, "");
/** A day that stands in the calendar, or nothing. */
function dayFrom(year = "", month = "", day = ""): string {
  const date = new Date(Date.UTC(Number(year), Number(month) - 1, Number(day)));
  const text = Number.isNaN(+date) ? "" : date.toISOString().slice(0, 10);
  return text === `${year}-${month}-${day}` ? text : "";
}

const entities: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };
const accents: Record<string, string> = { acute: "\u0301", grave: "\u0300", circ: "\u0302", tilde: "\u0303", uml: "\u0308", cedil: "\u0327" };
const plain = (text: string) =>
  text
    .replace(/&([a-z])(acute|grave|circ|tilde|uml|cedil);/gi, (_, letter: string, accent: string) => (letter + accents[accent.toLowerCase()]).normalize("NFC"))
    .replace(/&(\w+);/g, (whole, name: string) => entities[name] ?? whole)
    .replace(/\s+/g, " ")
    .trim();

/** Some banks write balances between the movements, and lines that only tell something. */
const balanceLine = /^S ?A ?L ?D ?O( (ANTERIOR|INICIAL|FINAL|ATUAL|TOTAL|PARCIAL|BLOQUEADO|DISPON\S*|(DO )?DIA|EM)( .*)?)?$/i;
const isMovement = ({ amount, text }: StatementLine) => amount !== 0 && !balanceLine.test(text);

/** Types that take money out, for banks that write all amounts without a sign. */
const exits = new Set(["DEBIT", "CHECK", "PAYMENT", "FEE", "SRVCHG", "ATM", "CASH", "DIRECTDEBIT", "REPEATPMT"]);

function readOfx(text: string): Statement {
  const valueOf = (part: string, tag: string) => plain(new RegExp(`<${tag}>([^<\r\n]*)`, "i").exec(part)?.[1] ?? "");
  const dayOfTag = (value: string) => dayFrom(value.slice(0, 4), value.slice(4, 6), value.slice(6, 8));
  // Some banks write a decimal comma.
  const amountOf = (value: string) => readNumber(value.replace(/^\+/, ""));
  const isUnsigned = !/<TRNAMT>\s*-/i.test(text);
  const result: Statement = { origin: "ORIGEM_OFX", account: digits(valueOf(text, "ACCTID")), lines: [], errors: [] };
  for (const match of text.matchAll(/<STMTTRN>([\s\S]*?)(?=<\/STMTTRN>|<STMTTRN>|<\/BANKTRANLIST>|$)/gi)) {
    const part = match[1];
    const line = text.slice(0, match.index).split("\n").length;
    const day = dayOfTag(valueOf(part, "DTPOSTED"));
    const amount = amountOf(valueOf(part, "TRNAMT"));
    const type = valueOf(part, "TRNTYPE").toUpperCase();
    const memo = [valueOf(part, "NAME"), valueOf(part, "MEMO")].filter((item, index, all) => item && all.indexOf(item) === index).join(" ");
    if (!day || amount === null) result.errors.push({ linha: String(line), identificacao: memo, motivo: "A data ou o valor não pode ser lido." });
    else result.lines.push({ line, day, amount: toCents(amount) * (isUnsigned && exits.has(type) ? -1 : 1), text: memo || type, bankId: valueOf(part, "FITID") });
  }
  const ledger = /<LEDGERBAL>([\s\S]*?)(?=<\/LEDGERBAL>|<AVAILBAL>|$)/i.exec(text)?.[1] ?? "";
  const balance = amountOf(valueOf(ledger, "BALAMT"));
  const day = dayOfTag(valueOf(ledger, "DTASOF"));
  if (ledger && balance !== null && day) result.balance = { amount: toCents(balance), day };
  return result;
}

function readCnab(rows: string[]): Statement {
  const result: Statement = { origin: "ORIGEM_CNAB240", account: "", lines: [], errors: [] };
  rows.forEach((row, index) => {
    const at = (from: number, to: number) => row.slice(from - 1, to).trim();
    if (at(8, 8) !== "3" || at(14, 14) !== "E") return;
    result.account ||= digits(at(59, 71));
    const day = dayFrom(at(147, 150), at(145, 146), at(143, 144));
    const size = Number(at(151, 168));
    const text = plain(at(177, 201));
    if (!day || !Number.isSafeInteger(size)) result.errors.push({ linha: String(index + 1), identificacao: text, motivo: "A data ou o valor não pode ser lido." });
    else result.lines.push({ line: index + 1, day, amount: at(169, 169) === "D" ? -size : size, text, bankId: at(202, 240) });
  });
  return result;
}

function readTable(rows: string[]): Statement {
  const result: Statement = { origin: "ORIGEM_CSV", account: "", lines: [], errors: [] };
  const separator = rows.some((row) => row.includes(";")) ? ";" : rows.some((row) => row.includes("\t")) ? "\t" : ",";
  const pattern = new RegExp(`"((?:[^"]|"")*)"|([^${separator}]+)|(?<=^|${separator})(?=${separator}|$)`, "g");
  rows.forEach((row, index) => {
    if (!row.trim()) return;
    const cells = [...row.matchAll(pattern)].map(([, quoted, bare]) => (quoted?.replaceAll('""', '"') ?? bare ?? "").trim());
    const [first = ""] = cells;
    const [, a = "", b = "", c = ""] = /^(\d{1,4})[/.-](\d{1,2})[/.-](\d{2,4})/.exec(first) ?? [];
    const two = (part: string) => part.padStart(2, "0");
    const day = a.length === 4 ? dayFrom(a, two(b), two(c)) : dayFrom(c.length === 2 ? `20${c}` : c, two(b), two(a));
    const place = cells.findIndex((cell, at) => at > 1 && readNumber(cell) !== null);
    if (!day || place < 0) {
      // The first lines name the columns.
      if (result.lines.length) result.errors.push({ linha: String(index + 1), identificacao: first, motivo: "A linha não tem data, texto e valor." });
      return;
    }
    const text = cells.slice(1, place).filter(Boolean).join(" ");
    result.lines.push({ line: index + 1, day, amount: toCents(readNumber(cells[place])), text, bankId: "" });
  });
  return result;
}

function readAny(text: string): Statement | undefined {
  if (/<STMTTRN>|<OFX>/i.test(text)) return readOfx(text);
  const rows = text.split(/\r?\n/);
  if (rows[0].length >= 200 && /^\d{8}/.test(rows[0])) return readCnab(rows);
  const table = readTable(rows);
  return table.lines.length ? table : undefined;
}

export function readStatement(text: string): Statement | undefined {
  const statement = readAny(text);
  return statement && { ...statement, lines: statement.lines.filter(isMovement) };
}
