/** The notes of a month in the ICMS and IPI books: each note, its items, and their totals by code and rate. */
import type { ImpostoIcmsJson, NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, round, toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";
import { SALE_RETURN } from "../../../src/modules/nfe/shared/codes.ts";
import { noteKind } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../core/context.ts";
import { bookValue } from "./bookValue.ts";
import { entryOperation } from "./shared/tables.ts";
import { amount, fileDay, type SpedFile } from "./spedFile.ts";
import type { IpiBook } from "./spedIpi.ts";
import type { StateBooks } from "./spedStates.ts";

/** Codes for the situations of notes that appear in the books. */
export const situations: Record<string, string> = {
  AUTORIZADA: "00",
  CANCELADA: "02",
  DENEGADA: "04",
  INUTILIZADA: "05",
};
/** The buyer's ICMS code (CST) for that of the supplier: withheld tax counts as paid, and the codes of the Simples are translated. */
const bought: Record<string, string> = {
  "02": "61",
  "10": "60",
  "15": "61",
  "30": "60",
  "70": "60",
  "103": "40",
  "201": "60",
  "202": "60",
  "203": "60",
  "300": "41",
  "400": "41",
  "500": "60",
};
/** The ICMS code of an incoming item: by the company's entry table, but the supplier's note says how the goods are taxed. */
function enteredUnder({ entradaIcmsCst = "", impostos }: NfeProdutoJson, isSimples: boolean): string {
  const cst = impostos?.icms?.cst ?? "";
  // The note may still have a code of the Simples, although the company has left it since.
  const own = entradaIcmsCst.length === 3 && !isSimples ? bought[entradaIcmsCst] : entradaIcmsCst;
  const theirs = bought[cst] ?? (cst.length === 3 ? "90" : cst);
  // Not all fuels are charged once: ethanol comes under other codes than gasoline. Among "others", such as parts replaced under guarantee, are
  // goods with withheld ICMS too.
  const isTheirs = !own || ["00", "61", "102"].includes(own) || (own === "90" && theirs === "60");
  return isTheirs ? theirs : own;
}
/** The ICMS code of an own note. Codes of the Simples are translated if the company has left it since. */
const issuedUnder = (cst = "", isSimples: boolean): string =>
  isSimples || cst.length !== 3 ? cst : /^20/.test(cst) ? "10" : (bought[cst] ?? "90");
/** The ICMS code of returned goods is that of their sale; returns by companies of the Simples are "others". */
const returnedUnder = ({ impostos }: NfeProdutoJson): string => {
  const cst = impostos?.icms?.cst ?? "";
  return cst.length === 3 ? "90" : cst;
};
/** What a supplier of the Simples has paid of ICMS, and lets the buyer take off, stands apart from what others charge. */
const grantedBySimples = ({
  creditoAliquota: aliquota = 0,
  creditoValor: valor = 0,
}: ImpostoIcmsJson): ImpostoIcmsJson =>
  Number(aliquota) && Number(valor)
    ? { aliquota, valor, baseValor: round((Number(valor) / Number(aliquota)) * 100) }
    : {};
/** Whether an entry gives no ICMS credit: goods for own use, exempt goods, and goods whose ICMS was withheld. */
const withoutCredit = (cfop: string, code: string): boolean =>
  /^[123](40[67]|55[1267])$/.test(cfop) || /(40|41|50|60)$/.test(code);
/** Whether an own note owes no ICMS: goods for own use or with withheld ICMS that are returned to the supplier. */
const withoutDebit = (cfop: string): boolean => /^[56](41[0-3]|55[36]|66[0-2])$/.test(cfop);
/** Adds the origin to the code; those of the Simples have three digits and no origin. */
const situationOf = (origin = "", cst = ""): string => (cst.length === 3 ? cst : `${origin || "0"}${cst || "90"}`);
const freights: Record<string, string> = { emi: "0", des: "1", ter: "2" };

interface Sums {
  operation: Cents;
  base: Cents;
  icms: Cents;
  stBase: Cents;
  st: Cents;
  reduction: Cents;
  ipi: Cents;
}

/** An item as it stands in the company's books. */
interface Row {
  item: NfeProdutoJson;
  cfop: string;
  code: string;
  rate?: number;
  base: Cents;
  icms: Cents;
}

const money = (value: Decimal) => amount(value);
const inMoney = (cents: Cents) => money(fromCents(cents));

/** Notes that only raise the price or the taxes of another one. */
const COMPLEMENT = "06";

/** What kind of note it is, which decides how its items are booked. */
function characterOf({ tipo, naturezaOperacao, finalidadeEmissao, tipoOperacao, situacao }: NfeJson) {
  const { isIncoming, isConsumerNote, model } = noteKind(tipo);
  return {
    isIncoming,
    isConsumer: isConsumerNote,
    model,
    isSaleReturn: isIncoming && naturezaOperacao === SALE_RETURN,
    isToSupplier: !isIncoming && finalidadeEmissao === "dev" && tipoOperacao === "s",
    situation:
      isIncoming || situacao === "AUTORIZADA"
        ? finalidadeEmissao === "com"
          ? COMPLEMENT
          : "00"
        : situations[situacao ?? ""]!,
    head: [isIncoming || tipoOperacao === "e" ? "0" : "1", isIncoming ? "1" : "0"],
  };
}
type Character = ReturnType<typeof characterOf>;

interface Company {
  isSimples: boolean;
  /** Only for industrial companies. */
  ipi?: IpiBook;
  states: StateBooks;
}

export class NoteBooks {
  /** The partners, products and units in the notes, which the file lists at its beginning. */
  readonly people = new Map<string, NfePessoaJson>();
  readonly items = new Map<string, NfeProdutoJson>();
  readonly units = new Set<string>();
  /** The units in which each product came in. */
  readonly boughtBy = new Map<string, Set<string>>();
  debits: Cents = 0;
  credits: Cents = 0;
  notes = 0;
  /** What the company has bought in other states for its own use: it owes its own state the difference of the rates. */
  ownUse: Cents = 0;
  hasConsumerNotes = false;
  private readonly codes = new Map<string, string>();
  private readonly context: Context;
  private readonly file: SpedFile;
  private readonly company: Company;

  constructor(context: Context, file: SpedFile, company: Company) {
    this.context = context;
    this.file = file;
    this.company = company;
  }

  add(note: NfeJson): void {
    const character = characterOf(note);
    const { situation, head, model } = character;
    this.notes++;
    if (situation !== "00" && situation !== COMPLEMENT) {
      const none = Array<string>(20).fill("");
      this.file.add("C100", ...head, "", model, situation, note.serie, note.numero, note.chave, ...none);
      return;
    }
    this.hasConsumerNotes ||= character.isConsumer;
    const rows = (note.produtos ?? []).map((item) => this.rowOf(item, note, character));
    this.addHead(note, rows, character);
    this.addToStates(note, character);
    const sums = new Map<string, Sums>();
    rows.forEach((row, index) => {
      // Consumer notes have no IPI.
      const ipiCode = character.isConsumer ? "" : (this.company.ipi?.add(row.item, row.cfop) ?? "");
      if (character.isIncoming) this.addItem(row, this.codeOf(row.item, note, index + 1), index + 1, ipiCode);
      addTo(sums, row);
    });
    for (const [key, { operation, base, icms, stBase, st, reduction, ipi }] of sums) {
      const cents = [operation, base, icms, stBase, st, reduction, ipi].map(inMoney);
      this.file.add("C190", ...key.split("|"), ...cents, "");
      if (head[0] === "0") this.credits += icms;
      else this.debits += icms;
    }
  }

  private rowOf(item: NfeProdutoJson, note: NfeJson, { isIncoming, isSaleReturn, isToSupplier }: Character): Row {
    const { isSimples } = this.company;
    // The consumer note that it replaces stands in the books as well, and owes the ICMS.
    const isReplacement = Boolean(note.reimpressao);
    const { icms = {} } = item.impostos ?? {};
    const naturezaOperacao = item.naturezaOperacao || note.naturezaOperacao;
    const cfop = isIncoming ? entryOperation(this.context, item.cfop ?? "", naturezaOperacao).cfop : (item.cfop ?? "");
    const cst = isSaleReturn
      ? returnedUnder(item)
      : isIncoming
        ? enteredUnder(item, isSimples)
        : isReplacement && !isSimples
          ? "90"
          : issuedUnder(icms.cst, isSimples);
    const code = situationOf(icms.origem, cst);
    if (isIncoming && /^2(40[67]|55[16])$/.test(cfop) && !toCents(icms.stValor as Decimal))
      this.ownUse += bookValue(item);
    const counts = isIncoming
      ? !(isSimples || withoutCredit(cfop, code))
      : !(isReplacement || (isToSupplier && withoutDebit(cfop)));
    const { valor, aliquota, baseValor } = { ...icms, ...(isIncoming && !isSaleReturn && grantedBySimples(icms)) };
    return {
      item: { ...item, naturezaOperacao },
      cfop,
      code,
      rate: counts && valor ? aliquota : 0,
      base: counts ? toCents(baseValor as Decimal) : 0,
      icms: counts ? toCents(valor as Decimal) : 0,
    };
  }

  private addHead(note: NfeJson, rows: readonly Row[], character: Character): void {
    const { isIncoming, isConsumer, head, model, situation } = character;
    const issued = dayOf(note.dataHoraEmissao!);
    const entered = isIncoming
      ? dayOf(note.entradaDataHoraAceiteRejeicao ?? note.dataHoraEmissao!)
      : dayOf(note.dataHoraSaida ?? note.dataHoraEmissao!);
    // Consumer notes leave out values that only concern companies.
    const business = (value: Decimal) => (isConsumer ? "" : amount(value));
    const inAll = (member: "base" | "icms") => inMoney(rows.reduce((cents, row) => cents + row[member], 0));
    this.file.add(
      "C100",
      ...head,
      isConsumer ? "" : this.partner(note.pessoa),
      model,
      situation,
      note.serie,
      note.numero,
      note.chave,
      fileDay(issued),
      isConsumer ? "" : fileDay(entered),
      money(note.total as Decimal),
      note.duplicatas?.length ? "1" : "0",
      money(note.totalDesconto as Decimal),
      money(note.valorIcmsDesoneracao as Decimal),
      money(note.subtotal as Decimal),
      freights[note.transpModFrete ?? ""] ?? "9",
      money(note.totalFrete as Decimal),
      money(note.totalSeguro as Decimal),
      money(note.totalOutrasDespesas as Decimal),
      inAll("base"),
      inAll("icms"),
      business(note.valorIcmsStBc as Decimal),
      business(note.valorIcmsSt as Decimal),
      business(note.valorIpi as Decimal),
      business(note.valorPis as Decimal),
      business(note.valorCofins as Decimal),
      business(0),
      business(0),
    );
  }

  private addToStates(note: NfeJson, { isIncoming, isSaleReturn, isToSupplier }: Character): void {
    const { states } = this.company;
    if (isSaleReturn) states.add({ ...note, tipoOperacao: "e" });
    // Withheld taxes of goods returned to a supplier are not owed to a state.
    // Nor are those of a note that replaces one of the counter, where all of the ICMS was charged.
    if (isIncoming || isToSupplier || note.reimpressao) return;
    const { destination, origin, poverty } = states.add(note);
    if (destination || poverty) this.file.add("C101", ...[poverty, destination, origin].map(inMoney));
  }

  /** Adds an item of a supplier's note. */
  private addItem({ item, cfop, code, rate, base, icms: credit }: Row, key: string, place: number, ipiCode: string) {
    const { icms = {}, ipi = {}, pis = {}, cofins = {} } = item.impostos ?? {};
    if (!this.items.has(key)) this.items.set(key, item);
    const unit = (item.un || "UN").toUpperCase();
    this.units.add(unit);
    this.boughtBy.set(key, (this.boughtBy.get(key) ?? new Set()).add(unit));
    this.file.add(
      "C170",
      place,
      key,
      "",
      amount(item.quantidade as Decimal, 5),
      unit,
      money(item.total as Decimal),
      money(item.descontoRateado as Decimal),
      "0",
      code,
      cfop,
      "",
      inMoney(base),
      money(rate as Decimal),
      inMoney(credit),
      money(icms.stBaseValor as Decimal),
      money(icms.stAliquota as Decimal),
      money(icms.stValor as Decimal),
      "0",
      ipiCode,
      "",
      money(ipi.baseValor as Decimal),
      money(ipi.aliquota as Decimal),
      money(ipi.valor as Decimal),
      "",
      money(pis.baseValor as Decimal),
      amount(pis.aliquota as Decimal, 4),
      "",
      "",
      money(pis.valor as Decimal),
      "",
      money(cofins.baseValor as Decimal),
      amount(cofins.aliquota as Decimal, 4),
      "",
      "",
      money(cofins.valor as Decimal),
      "",
      "",
    );
  }

  /** The partner's code in the file, which lists him. */
  partner(pessoa: NfePessoaJson = {}): string {
    const document = onlyCpfCnpj(pessoa.cpfCnpj);
    if (!document && !pessoa.nome) return "";
    const code = document || (pessoa.id ?? "").slice(-12);
    if (!this.people.has(code)) this.people.set(code, pessoa);
    return code;
  }

  /** The company's own product code, since suppliers may use the same code for different goods. */
  private codeOf({ produtoId = "", codigo = "" }: NfeProdutoJson, { pessoa }: NfeJson, place: number): string {
    if (!produtoId) return `${onlyCpfCnpj(pessoa?.cpfCnpj)}-${codigo || place}`;
    const known = this.codes.get(produtoId);
    if (known) return known;
    const own = this.context.records(ProdutoSchema).find(produtoId)?.codigoProduto ?? "";
    const code = own && !this.items.has(own) ? own : produtoId;
    this.codes.set(produtoId, code);
    return code;
  }
}

/** Adds an item to the note's totals by ICMS code, CFOP and rate. */
function addTo(sums: Map<string, Sums>, { item, code, cfop, rate, base, icms: own }: Row): void {
  const { icms = {}, ipi = {} } = item.impostos ?? {};
  const key = `${code}|${cfop}|${money(rate as Decimal)}`;
  const sum = sums.get(key) ?? { operation: 0, base: 0, icms: 0, stBase: 0, st: 0, reduction: 0, ipi: 0 };
  sum.operation += bookValue(item);
  sum.base += base;
  sum.icms += own;
  sum.stBase += toCents(icms.stBaseValor as Decimal);
  sum.st += toCents(icms.stValor as Decimal);
  const reduction = Number(icms.reducaoBase ?? 0);
  if (reduction > 0 && reduction < 100) sum.reduction += Math.round((base * reduction) / (100 - reduction));
  sum.ipi += toCents(ipi.valor as Decimal);
  sums.set(key, sum);
}
