/** Reads the statement files of banks: OFX, CNAB 240, and tables with date, text and amount. */
import type { ImportErrorJson, OrigemJson } from "#schema/conciliacao/conciliacao_pb.js";
import { readNumber } from "../../../../src/core/format/numbers.ts";
import { fold, onlyNumber } from "../../../../src/core/format/text.ts";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import { accented } from "../../../core/accents.ts";
import { invalid } from "../../../core/errors.ts";

export interface StatementLine {
  /** Number of the line in the file, from 1. */
  line: number;
  /** The day, such as "2026-12-23". */
  day: string;
  /**
   * In cents, below zero for money that left the account.
   */
  amount: Cents;
  /**
   * Name and remark of the movement; an OFX line that has neither shows its type, such as "FEE".
   */
  text: string;
  /** The bank's id of the line, which some banks repeat. */
  bankId: string;
}

/** The statement of one account; a file may hold several. */
export interface Statement {
  origin: OrigemJson;
  /** Digits of the account number in the file. */
  account: string;
  /** The currency, such as "BRL", if the file names it. */
  currency?: string;
  /** The file does not tell income from expenses, so all lines were read as income. */
  isOneWay?: boolean;
  lines: StatementLine[];
  errors: ImportErrorJson[];
  /**
   * Filled from OFX alone, and there only if both its amount and its day can be read.
   */
  balance?: { amount: Cents; day: string };
}

/** The digits of an account number. */
export const digits = (text = "") => onlyNumber(text).replace(/^0+/, "");
/** The date, if it exists in the calendar. */
function dayFrom(year = "", month = "", day = ""): string {
  // Date.UTC rolls impossible days over: 2026-02-30 becomes 2026-03-02, which differs from what
  // was given, so the comparison below yields "". Month and day must come with two digits, or a
  // real date fails as well.
  const date = new Date(Date.UTC(Number(year), Number(month) - 1, Number(day)));
  // toISOString throws on an invalid date, so that is caught first.
  const text = Number.isNaN(+date) ? "" : date.toISOString().slice(0, 10);
  return text === `${year}-${month}-${day}` ? text : "";
}

const entities: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };
/**
 * Accented letters go first, since the second step knows just the five names above and leaves
 * unknown ones as they stand. Line breaks and runs of blanks become one blank.
 */
const plain = (text: string) =>
  text
    .replace(/&([a-z])(acute|grave|circ|tilde|uml|cedil);/gi, (_, letter: string, accent: string) =>
      accented(letter, accent),
    )
    .replace(/&(\w+);/g, (whole, name: string) => entities[name] ?? whole)
    .replace(/\s+/g, " ")
    .trim();

/** Finds lines that hold balances or remarks instead of movements. */
const balanceLine =
  /^S ?A ?L ?D ?O( (ANTERIOR|INICIAL|FINAL|ATUAL|TOTAL|PARCIAL|BLOQUEADO|DISPON\S*|(DO )?DIA|EM)( .*)?)?$/i;
/**
 * Zero amounts go, and so does "SALDO ANTERIOR" or a spaced "S A L D O"; "SALDO DEVEDOR" stays, as
 * the pattern knows no such ending.
 */
const isMovement = ({ amount, text }: StatementLine) => amount !== 0 && !balanceLine.test(text);

/** Types of expenses, for banks that write all amounts without a sign. */
const exits = new Set(["DEBIT", "CHECK", "PAYMENT", "FEE", "SRVCHG", "ATM", "CASH", "DIRECTDEBIT", "REPEATPMT"]);

/** Counts the line numbers of ascending positions in one pass. */
function lineCounter(text: string): (place: number) => number {
  // Both variables live on between calls: `counted` is where the current line begins. A place
  // before the last one asked for would get a number that is too high, because the count never
  // goes back.
  let line = 1;
  let counted = 0;
  return (place) => {
    for (let at = text.indexOf("\n", counted); at >= 0 && at < place; at = text.indexOf("\n", counted)) {
      line++;
      counted = at + 1;
    }
    return line;
  };
}

function readOfx(text: string): Statement[] {
  const lineAt = lineCounter(text);
  // A value ends at the next tag or at the line's end, because OFX may leave out closing tags. A
  // missing tag gives "".
  const valueOf = (part: string, tag: string) => plain(new RegExp(`<${tag}>([^<\r\n]*)`, "i").exec(part)?.[1] ?? "");
  // Takes the first eight digits, so "20261223120000" is 2026-12-23; hour and time zone are
  // ignored.
  const dayOfTag = (value: string) => dayFrom(value.slice(0, 4), value.slice(4, 6), value.slice(6, 8));
  // Some banks write a decimal comma.
  const amountOf = (value: string) => readNumber(value.replace(/^\+/, ""));
  // A single minus in the whole file shows that the bank writes signs, and then the types in
  // `exits` change nothing. Without one, a "FEE" of 12.50 becomes -1250.
  const isUnsigned = !/<TRNAMT>\s*-/i.test(text);
  // Each account in the file begins with this element.
  const starts = [...text.matchAll(/<(?:BANK|CC)ACCTFROM>/gi)].map(({ index }) => index);
  // Without any account element the whole text counts as one section.
  const sections = starts.length ? starts : [0];
  // Kept outside the loop, so that an account that names no currency takes that of the account
  // before it.
  let currency: string | undefined;
  return sections.map((start, place) => {
    const section = text.slice(start, sections[place + 1]);
    // The currency stands ahead of the account element, hence in the text that follows the
    // previous account's beginning. The last one there is this account's.
    const before = text.slice(place ? sections[place - 1] : 0, start);
    currency = [...before.matchAll(/<CURDEF>\s*(\w+)/gi)].at(-1)?.[1]?.toUpperCase() ?? currency;
    const result: Statement = {
      origin: "ORIGEM_OFX",
      account: digits(valueOf(section, "ACCTID")),
      currency,
      lines: [],
      errors: [],
    };
    // An entry ends at its closing tag or, where the bank writes none, at the next entry, the end
    // of the list or the end of the section.
    for (const match of section.matchAll(/<STMTTRN>([\s\S]*?)(?=<\/STMTTRN>|<STMTTRN>|<\/BANKTRANLIST>|$)/gi)) {
      const part = match[1];
      // `match.index` counts from the section, but the counter needs places in the whole text.
      // Sections and entries both run forwards, as it demands.
      const line = lineAt(start + match.index);
      const day = dayOfTag(valueOf(part, "DTPOSTED"));
      const amount = amountOf(valueOf(part, "TRNAMT"));
      const type = valueOf(part, "TRNTYPE").toUpperCase();
      // Some files repeat the same words in both tags; they are kept once.
      const memo = [valueOf(part, "NAME"), valueOf(part, "MEMO")]
        .filter((item, index, all) => item && all.indexOf(item) === index)
        .join(" ");
      if (!day || amount === null)
        result.errors.push({
          linha: String(line),
          identificacao: memo,
          motivo: "A data ou o valor não pode ser lido.",
        });
      else
        result.lines.push({
          line,
          day,
          amount: toCents(amount) * (isUnsigned && exits.has(type) ? -1 : 1),
          text: memo || type,
          bankId: valueOf(part, "FITID"),
        });
    }
    // Stops before the available balance, whose amount has the same tag and could otherwise be
    // taken for this one.
    const ledger = /<LEDGERBAL>([\s\S]*?)(?=<\/LEDGERBAL>|<AVAILBAL>|$)/i.exec(section)?.[1] ?? "";
    const balance = amountOf(valueOf(ledger, "BALAMT"));
    const day = dayOfTag(valueOf(ledger, "DTASOF"));
    if (ledger && balance !== null && day) result.balance = { amount: toCents(balance), day };
    return result;
  });
}

function readCnab(rows: string[]): Statement[] {
  const accounts = new Map<string, Statement>();
  rows.forEach((row, index) => {
    // Columns count from 1 and include both ends, as layouts of the format give them.
    const at = (from: number, to: number) => row.slice(from - 1, to).trim();
    // Movements of a statement are in detail records (type 3) of segment E; headers, trailers and
    // other segments are passed over.
    if (at(8, 8) !== "3" || at(14, 14) !== "E") return;
    const account = digits(at(59, 71));
    // Rows of one account may be spread over the file; they gather in the statement that its first
    // row created.
    const result: Statement = accounts.get(account) ?? { origin: "ORIGEM_CNAB240", account, lines: [], errors: [] };
    accounts.set(account, result);
    const day = dayFrom(at(147, 150), at(145, 146), at(143, 144));
    // The amount has no separator and is in cents already: "000000000000125040" is 1,250.40.
    // Letters give NaN, which is reported below like a number too large to be exact.
    const size = Number(at(151, 168));
    const text = plain(at(177, 201));
    if (!day || !Number.isSafeInteger(size))
      result.errors.push({
        linha: String(index + 1),
        identificacao: text,
        motivo: "A data ou o valor não pode ser lido.",
      });
    else
      result.lines.push({
        line: index + 1,
        day,
        amount: at(169, 169) === "D" ? -size : size,
        text,
        bankId: at(202, 240),
      });
  });
  return [...accounts.values()];
}

// --- Tables

/** Places of a table's columns, read from its headings. */
interface Columns {
  /**
   * The headings that are not empty, for the message about missing columns. The places below are
   * -1 where the table has no such column.
   */
  names: string[];
  day: number;
  amount: number;
  entry: number;
  exit: number;
  /** Column that tells income from expenses. */
  way: number;
}

/**
 * The first pattern that fits wins, so the order counts: "Débito/Crédito" must meet `way` before
 * `exit`, and "Saldo D/C" must meet `balance` before `way`. "Valor (D/C)" is kept out of `way`,
 * because it holds the amount itself.
 */
const named = {
  day: /^(data|dt|dia)\b/,
  balance: /^saldo/,
  way: /^((?!valor).*\b(d ?\/ ?c|c ?\/ ?d)|dc|(deb|cred)\.? ?(\/|ou) ?(deb|cred)|tipo|natureza|sinal|operacao|(debito|saida)s? ?(\/|ou) ?(credito|entrada)s?|(credito|entrada)s? ?(\/|ou) ?(debito|saida)s?)\b/,
  amount: /^(valor|montante|quantia)\b/,
  entry: /^(creditos?|entradas?|recebimentos?|depositos?)\b/,
  exit: /^(debitos?|saidas?|pagamentos?|retiradas?)\b/,
};
const folded = (text: string) => fold(text).trim();

/** Reads the headings of a table; nothing if the line is no heading. */
function columnsOf(cells: readonly string[]): Columns | undefined {
  const kinds = cells.map((cell) => Object.entries(named).find(([, pattern]) => pattern.test(folded(cell)))?.[0]);
  const place = (kind: keyof typeof named) => kinds.indexOf(kind);
  // A heading needs a date column and three filled cells, and no cell that reads as a number,
  // which would mark a row of data. "Data;Histórico;Valor" gives day 0 and amount 2.
  if (place("day") < 0 || cells.filter(Boolean).length < 3 || cells.some((cell) => readNumber(cell) !== null))
    return undefined;
  return {
    names: cells.filter(Boolean),
    day: place("day"),
    amount: place("amount"),
    entry: place("entry"),
    exit: place("exit"),
    way: place("way"),
  };
}

/**
 * One column of amounts is enough, or else both income and expenses. This throws and so ends the
 * reading of the whole file, as no row could be read rightly.
 */
function demandAmounts({ names, amount, entry, exit }: Columns): void {
  if (amount >= 0 || (entry >= 0 && exit >= 0)) return;
  const missing =
    entry >= 0
      ? 'Falta a coluna "Débito", com o que saiu'
      : exit >= 0
        ? 'Falta a coluna "Crédito", com o que entrou'
        : 'Falta a coluna "Valor", ou as colunas "Crédito" e "Débito"';
  throw invalid(`${missing}. O arquivo tem: ${names.join(", ")}.`, "arquivo");
}

/** The sign meant by a letter or word such as "D", "Crédito", "Saída" or "Pix recebido". */
function wayOf(text: string): "+" | "-" | "" {
  // Income is tested first: "Pagamento recebido" is "+", though its beginning alone would make it
  // "-".
  const word = folded(text);
  if (/^(c|\+|cred.*|entrada.*)$|recebid/.test(word)) return "+";
  return /^(d|-|deb.*|saida.*|pag.*|saque.*|retirada.*)$|enviad/.test(word) ? "-" : "";
}

interface Amount {
  /**
   * Never negative: the sign is in `way`, which is "" as long as nothing tells it.
   */
  cents: Cents;
  way: "+" | "-" | "";
}

/** Reads amounts such as "1.250,40", "100,00 D", "50,00+" and "-3,20". */
function amountIn(cell = ""): Amount | undefined {
  const [, text, letter = ""] = /^(.*?\d.*?)\s*([+DC])?$/i.exec(cell) ?? [];
  const number = text === undefined ? null : readNumber(text);
  if (number === null) return undefined;
  // A sign in front outweighs a letter behind. "100,00 D" gives 10000 and "-", "-3,20" gives 320
  // and "-", and "1.250,40" gives 125040 and "".
  const way = number < 0 || /^\+/.test(text!) ? (number < 0 ? "-" : "+") : wayOf(letter);
  return { cents: Math.abs(toCents(number)), way };
}

function readTable(rows: string[]): Statement[] {
  const result: Statement = { origin: "ORIGEM_CSV", account: "", lines: [], errors: [] };
  // The comma comes last, because amounts have decimal commas; one semicolon anywhere decides for
  // the whole file.
  const separator = rows.some((row) => row.includes(";")) ? ";" : rows.some((row) => row.includes("\t")) ? "\t" : ",";
  // Matches a quoted cell, a bare one, or the empty place between two separators. Without the
  // last, "a;;b" would have two cells and its columns would shift.
  const pattern = new RegExp(`"((?:[^"]|"")*)"|([^${separator}]+)|(?<=^|${separator})(?=${separator}|$)`, "g");
  const found: (Amount & { line: StatementLine })[] = [];
  let columns: Columns | undefined;
  rows.forEach((row, index) => {
    if (!row.trim()) return;
    const cells = [...row.matchAll(pattern)].map(([, quoted, bare]) =>
      (quoted?.replaceAll('""', '"') ?? bare ?? "").trim(),
    );
    // The first lines name the columns.
    const headings = found.length ? undefined : columnsOf(cells);
    // Until the first movement is found, a later heading replaces an earlier one.
    if (headings) return void (columns = headings);
    const first = cells[columns?.day ?? 0] ?? "";
    const [, a = "", b = "", c = ""] = /^(\d{1,4})[/.-](\d{1,2})[/.-](\d{2,4})/.exec(first) ?? [];
    const two = (part: string) => part.padStart(2, "0");
    // Four digits in front mean year first, otherwise the day leads: "5/3/26" is 2026-03-05.
    const day = a.length === 4 ? dayFrom(a, two(b), two(c)) : dayFrom(c.length === 2 ? `20${c}` : c, two(b), two(a));
    // Waits for a row with a date, so that a heading with no movements below it raises no error.
    if (day && columns) demandAmounts(columns);
    // Without headings the date is taken to be first and a text second, so the amount is sought
    // from the third cell on.
    const { amount, at } = columns
      ? amountBy(columns, cells)
      : amountAt(
          cells.findIndex((cell, place) => place > 1 && amountIn(cell)),
          cells,
        );
    // Blanks what the known columns hold, so that it does not get into the text. A cell of the
    // `way` column that tells no direction, such as "Tarifa", is kept as description.
    const rest = cells.map((cell, place) =>
      columns && Object.values(columns).includes(place) && (place !== columns.way || wayOf(cell)) ? "" : cell,
    );
    // The text is what stands before the amount. If nothing does and there are headings, as in
    // "Data;Valor;Histórico;Saldo", it comes from behind, without numbers such as the balance.
    const text =
      rest
        .slice(columns ? 0 : 1, at)
        .filter(Boolean)
        .join(" ") ||
      (columns
        ? rest
            .slice(at + 1)
            .filter((cell) => readNumber(cell) === null)
            .join(" ")
        : "");
    if (!day || !amount) {
      // Rows ahead of the first movement are titles and remarks, so they are no errors; nor are
      // balances later on.
      if (found.length && !balanceLine.test(text))
        result.errors.push({
          linha: String(index + 1),
          identificacao: first,
          motivo: "A linha não tem data, texto e valor.",
        });
      return;
    }
    // The amount stays 0 until all rows are read and the signs are applied below.
    found.push({ ...amount, line: { line: index + 1, day, amount: 0, text, bankId: "" } });
  });
  // One expense, or a direction on every row, shows that the file tells them apart. "100,00"
  // beside "50,00 C" does not: both are read as income and the statement is marked.
  const isTold = found.some(({ way }) => way === "-") || found.every(({ way }) => way);
  result.lines = found.map(({ cents, way, line }) => ({ ...line, amount: way === "-" ? -cents : cents }));
  return [{ ...result, isOneWay: !isTold }];
}

const amountAt = (at: number, cells: readonly string[]): { amount?: Amount; at: number } => ({
  amount: at < 0 ? undefined : amountIn(cells[at]),
  at,
});

function amountBy(
  { amount: place, entry, exit, way }: Columns,
  cells: readonly string[],
): { amount?: Amount; at: number } {
  if (place >= 0) {
    const own = amountIn(cells[place]);
    // A sign in the amount's own cell goes before the column of directions.
    return { amount: own && { ...own, way: own.way || wayOf(cells[way] ?? "") }, at: place };
  }
  const [came, went] = [amountIn(cells[entry]), amountIn(cells[exit])];
  // The text ends before whichever of the two columns comes first.
  const at = Math.min(entry, exit);
  // Some banks write zeros into the unused column.
  if (went?.cents) return { amount: { cents: went.cents, way: "-" }, at };
  // A minus in the income column is kept, as for a reversal; in the expenses column above, a sign
  // makes no difference.
  return { amount: came && { cents: came.cents, way: came.way || "+" }, at };
}

function readAny(text: string): Statement[] {
  if (/<STMTTRN>|<OFX>/i.test(text)) return readOfx(text);
  const rows = text.split(/\r?\n/);
  // Long rows that begin with eight digits are CNAB; whatever is neither that nor OFX is tried as
  // a table.
  if (rows[0].length >= 200 && /^\d{8}/.test(rows[0])) return readCnab(rows);
  // Errors arise only after a first movement, so dropping tables without lines loses none.
  return readTable(rows).filter(({ lines }) => lines.length);
}

/** Reads a statement file, one statement for each account; none if it is no such file. */
export function readStatements(text: string): Statement[] {
  // Sections of the same account become one statement, with origin, currency and `isOneWay` of the
  // first. The balance is that of the latest day; on equal days the later section's wins, since
  // sorting keeps their order.
  const accounts = Map.groupBy(readAny(text), ({ account }) => account);
  return [...accounts.values()].map((parts) => ({
    ...parts[0],
    lines: parts.flatMap(({ lines }) => lines).filter(isMovement),
    errors: parts.flatMap(({ errors }) => errors),
    balance: parts
      .flatMap(({ balance }) => balance ?? [])
      .toSorted((a, b) => a.day.localeCompare(b.day))
      .at(-1),
  }));
}
