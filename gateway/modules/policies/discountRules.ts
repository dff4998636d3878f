/** What a discount rule gives away in a sale. Plain rules: who the buyer is and what is sold is found out elsewhere. */
import type { CanalVendaJson, DescontoItemJson, DescontoJson } from "#schema/desconto/desconto_pb.js";
import {
  addCents,
  lineTotal,
  percentOf,
  proportion,
  share,
  toCents,
  type Cents,
} from "../../../src/core/money/money.ts";
import { localDay } from "../../core/zone.ts";

/** A line of the sale. */
export interface Piece {
  id: string;
  /** The product, its variation, or the service. */
  itemIds: readonly string[];
  service: boolean;
  /** The product's category and those above it. */
  categoryIds: readonly string[];
  quantity: number;
  /** Quantity × price. */
  gross: Cents;
  /** As much of it is for parts that were chosen beyond those of the kit or service: other goods, which only offers for all reduce. */
  parts?: Cents;
  /** Discount given by hand. */
  own: Cents;
  /** The customer's own price table, if it prices the product: offers for other lists and tables are not for him then. */
  table?: string;
  /** How much less he pays by it than others for the same. */
  agreed?: Cents;
  /** Whether its buyer has taken it himself, in the online store: nobody tells him how many of a present are his. */
  selfServed?: boolean;
  /** When the line was ordered, which decides on the offers that apply to it. Missing: now. */
  at?: Date;
}

export interface Sale {
  pieces: readonly Piece[];
  /** Value of the sale before discounts by rules. */
  value: Cents;
  groupId?: string;
  channel: CanalVendaJson;
  /** Price tables used by the sale. */
  priceTables?: readonly string[];
  at: Date;
}

export interface Found {
  rule: DescontoJson;
  /** Ids of all rules in the discount, if there are several. */
  ruleIds?: string[];
  cents: Cents;
  /** Discount by line id. */
  shares: Map<string, Cents>;
  /** Percentage by line id, for lines reduced by a percentage only; unlike the cents it is not rounded. */
  percents: ReadonlyMap<string, number>;
}

const dayFlags = [
  "diaSemanaDomingo",
  "diaSemanaSegunda",
  "diaSemanaTerca",
  "diaSemanaQuarta",
  "diaSemanaQuinta",
  "diaSemanaSexta",
  "diaSemanaSabado",
] as const satisfies (keyof DescontoJson)[];

const minutesOf = (text = "") => {
  const [hours, minutes = 0] = text.split(":").map(Number);
  return text ? hours * 60 + minutes : undefined;
};

/** Whether this time is within the days and hours of the rule. Hours that pass midnight belong to the day on which they began. */
function isScheduled(rule: DescontoJson, at: Date): boolean {
  const start = minutesOf(rule.horaInicio) ?? 0;
  const end = minutesOf(rule.horaFim) ?? 24 * 60;
  const now = at.getHours() * 60 + at.getMinutes();
  const passesMidnight = end < start;
  const isAfterMidnight = passesMidnight && now < end;
  if (!(passesMidnight ? now >= start || isAfterMidnight : now >= start && now < end)) return false;
  const begun = new Date(at);
  if (isAfterMidnight) begun.setDate(begun.getDate() - 1);
  if (isYetToStart(rule, begun) || isOver(rule, begun)) return false;
  return !dayFlags.some((flag) => rule[flag]) || Boolean(rule[dayFlags[begun.getDay()]]);
}

/** Whether the rule's last day is over. */
export const isOver = ({ validadeAte }: DescontoJson, at = new Date()): boolean =>
  Boolean(validadeAte) && at.getTime() > localDay(Date.parse(validadeAte!)).end;

export const isYetToStart = ({ validadeAPartir }: DescontoJson, at = new Date()): boolean =>
  Boolean(validadeAPartir) && at.getTime() < localDay(Date.parse(validadeAPartir!)).start;

/** A discount rule. `since` is the time of its last change, if lines ordered before have the former terms. */
export type Rule = DescontoJson & { since?: string };

/** Whether the rule applied at this time; one that was switched off applied until then. */
export function isInTime(rule: Rule, at: Date): boolean {
  const moment = at.toISOString();
  return (isActive(rule) || moment < (rule.updatedAt ?? "")) && moment >= (rule.since ?? "") && isScheduled(rule, at);
}

/** The same, for the lines of a sale: hundreds may have come at one moment. */
function timesOf(rule: Rule): (at: Date) => boolean {
  const known = new Map<number, boolean>();
  return (at) => {
    const answer = known.get(+at) ?? isInTime(rule, at);
    known.set(+at, answer);
    return answer;
  };
}

export const isActive = ({ situacao = "SITUACAO_DESCONTO_ATIVO" }: DescontoJson): boolean =>
  situacao === "SITUACAO_DESCONTO_ATIVO";
export const isCoupon = ({ tipo }: DescontoJson): boolean => tipo === "TIPO_DESCONTO_CUPOM";

/**
 * A present may cost a cent, since notes have no lines without a price, and one that a purchase earns may cost a real. What is sold off to everybody
 * for a real has that price for each piece.
 */
const isPresent = ({ valorVendaMaiorQue }: DescontoJson, part: Cents = 0, gross: Cents): boolean =>
  part > 0 && gross - part <= gross * (Number(valorVendaMaiorQue ?? 0) > 0 ? 0.05 : 0.01);

/** Whether the sale is large enough for the rule, without its presents: eight free mugs are no purchase that earns them. */
export function isLargeEnough(rule: DescontoJson, { pieces, value }: Sale): boolean {
  const least = toCents(rule.valorVendaMaiorQue);
  if (!least || value < least) return !least;
  if (rule.todosOsItens) return true;
  const { shares } = discountOf(
    rule,
    pieces.map((piece) => ({ ...piece, selfServed: false })),
  );
  return value - addCents(pieces.map(({ id, gross }) => (isPresent(rule, shares.get(id), gross) ? gross : 0))) >= least;
}

/** Whether the rule applies to the sale; first purchases are checked separately. */
export function holds(rule: DescontoJson, sale: Sale): boolean {
  const { tipoGrupo, grupoId, tabelasPreco = [], canais = [] } = rule;
  const times = sale.pieces.length ? sale.pieces.map(({ at = sale.at }) => at) : [sale.at];
  if (!times.some(timesOf(rule))) return false;
  if (tipoGrupo === "TIPO_GRUPO_PESSOAS" && grupoId !== sale.groupId) return false;
  if (!isLargeEnough(rule, sale)) return false;
  if (tabelasPreco.length && !sale.priceTables?.some((table) => tabelasPreco.includes(table))) return false;
  return !canais.length || canais.includes(sale.channel);
}

/** Finds a line's entries in a rule, those for the item itself first: a rule may have hundreds of them, and a sale hundreds of lines. */
function finder(entries: readonly DescontoItemJson[]): (piece: Piece) => Set<DescontoItemJson> {
  const byItem = Map.groupBy(entries, ({ itemId }) => itemId || undefined);
  const byCategory = Map.groupBy(byItem.get(undefined) ?? [], ({ categoriaId }) => categoriaId);
  return ({ itemIds, categoryIds, service }) => {
    const other = service ? "TIPO_ITEM_PRODUTO" : "TIPO_ITEM_SERVICO";
    const ofCategories = categoryIds.flatMap((id) => byCategory.get(id) ?? []);
    return new Set([
      ...itemIds.flatMap((id) => byItem.get(id) ?? []),
      ...ofCategories.filter(({ tipoItem }) => tipoItem !== other),
    ]);
  };
}

const isForTable = ({ tabelasPreco = [] }: DescontoJson, { table }: Piece): boolean =>
  !table || !tabelasPreco.length || tabelasPreco.includes(table);

/** Whether the rule has terms for the item, at whatever time. */
export function concerns(rule: DescontoJson, piece: Piece): boolean {
  const { itens = [], todosOsItens } = rule;
  const named = [...finder(itens)(piece)];
  return isForTable(rule, piece) && !named.some(({ excecao }) => excecao) && Boolean(todosOsItens || named.length);
}

/** Whether an entry says itself what it gives, and not the rule as a whole. */
export const hasOwnTerms = ({ descontoPercentual, discountValue, pagas }: DescontoItemJson): boolean =>
  Boolean(descontoPercentual || discountValue || pagas);

/**
 * "Leve 3, pague 2": what the cheapest pieces of whole threes cost, spread over all of them. If one line were free and the others at their full
 * price, who brings one of these back would keep two for the price of one.
 */
function freePieces({ quantidadeMaiorQue, pagas }: DescontoItemJson, pieces: readonly Piece[]): [Piece, Cents][] {
  const taken = Number(quantidadeMaiorQue);
  return cheapest(Math.floor(quantityOf(pieces) / taken) * (taken - Number(pagas)), pieces);
}

const quantityOf = (pieces: readonly Piece[]): number => pieces.reduce((sum, piece) => sum + piece.quantity, 0);
const priceOf = ({ gross, quantity }: Piece): number => gross / quantity;

/** What so many of the pieces cost, the cheapest ones, spread over all of them. */
function cheapest(count: number, pieces: readonly Piece[]): [Piece, Cents][] {
  let free = count;
  let worth = 0;
  for (const piece of pieces.toSorted((a, b) => priceOf(a) - priceOf(b))) {
    const part = Math.min(free, piece.quantity);
    free -= part;
    worth += Math.round(priceOf(piece) * part);
  }
  const weights = pieces.map(({ gross }) => gross);
  return share(worth, weights).map((part, index) => [pieces[index]!, part]);
}

interface Reduced {
  piece: Piece;
  /** The rule's entry for the item; missing: the rule's general discount applies. */
  entry?: DescontoItemJson;
  /** The entry that names it, whoever says what it gives; missing: the rule is for all. */
  named?: DescontoItemJson;
}

/** The lines that a rule reduces. Entries for an item win over those for its category, and those for larger quantities over smaller ones. */
function reducedPieces(rule: DescontoJson, pieces: readonly Piece[]): Reduced[] {
  const { itens = [], todosOsItens, cumulativo } = rule;
  const find = finder(itens);
  const isTimely = timesOf(rule);
  const allowed = pieces.flatMap((piece) => {
    if (piece.gross <= 0 || (!cumulativo && piece.own) || !isForTable(rule, piece)) return [];
    if (piece.at && !isTimely(piece.at)) return [];
    const entries = [...find(piece)];
    return entries.some(({ excecao }) => excecao) ? [] : [{ piece, entries }];
  });
  if (todosOsItens) return allowed.map(({ piece }) => ({ piece }));
  const quantities = new Map<DescontoItemJson, number>();
  for (const { piece, entries } of allowed)
    for (const entry of entries) quantities.set(entry, (quantities.get(entry) ?? 0) + piece.quantity);
  const least = ({ quantidadeMaiorQue }: DescontoItemJson) => Number(quantidadeMaiorQue ?? 0);
  const byRank = (a: DescontoItemJson, b: DescontoItemJson) =>
    Number(Boolean(b.itemId)) - Number(Boolean(a.itemId)) || least(b) - least(a) || itens.indexOf(a) - itens.indexOf(b);
  return allowed.flatMap(({ piece, entries }) => {
    const [entry] = entries.filter((each) => least(each) <= 0 || quantities.get(each)! >= least(each)).sort(byRank);
    if (!entry) return [];
    const own = piece.parts ? { ...piece, gross: piece.gross - piece.parts } : piece;
    return [{ piece: own, entry: hasOwnTerms(entry) ? entry : undefined, named: entry }];
  });
}

/**
 * Discount of one rule. `taken` holds discounts of other rules by line; a rule that cannot be combined skips such lines. Who has agreed on a lower
 * price gets what the rule gives beyond it: the better of both, and not the one on top of the other. Coupons, and what is for his group alone, were
 * given to him on purpose.
 */
export function discountOf(rule: DescontoJson, pieces: readonly Piece[], taken?: ReadonlyMap<string, Cents>): Found {
  const isHis = isCoupon(rule) || rule.tipoGrupo === "TIPO_GRUPO_PESSOAS";
  const isOnTop = ({ table = "" }: Piece) => isHis || rule.cumulativo || rule.tabelasPreco?.includes(table);
  const agreed = new Map(
    pieces.flatMap((piece) => (piece.agreed && !isOnTop(piece) ? [[piece.id, piece.agreed]] : [])),
  );
  const atUsualPrice = (piece: Piece) => ({ ...piece, gross: piece.gross + (agreed.get(piece.id) ?? 0) });
  const reduced = reducedPieces(rule, agreed.size ? pieces.map(atUsualPrice) : pieces).filter(
    ({ piece }) => rule.cumulativo || !taken?.get(piece.id),
  );
  const rest = ({ id, gross, own }: Piece) => Math.max(0, gross - own - (taken?.get(id) ?? 0));
  const cents = new Map<string, Cents>();
  const give = (piece: Piece, part: Cents) =>
    cents.set(piece.id, Math.min(rest(piece), (cents.get(piece.id) ?? 0) + part));

  // Round lines with the same percentage together, so that rounding errors do not add up.
  const percentOfEntry = ({ entry = rule }: Reduced) => Number(entry.descontoPercentual ?? 0);
  for (const { piece, entry } of reduced)
    if (entry?.discountValue) give(piece, lineTotal(entry.discountValue, piece.quantity));
  for (const [entry, members] of Map.groupBy(reduced, (each) => each.entry))
    if (entry?.pagas)
      for (const [piece, part] of freePieces(
        entry,
        members.map(({ piece }) => piece),
      ))
        if (part) give(piece, part);
  for (const [percent, members] of Map.groupBy(reduced, percentOfEntry)) {
    if (percent <= 0) continue;
    const group = members.map(({ piece }) => piece);
    const weights = group.map(({ gross }) => gross);
    const parts = share(percentOf(addCents(weights), percent), weights);
    group.forEach((piece, index) => give(piece, parts[index]));
  }
  // Of presents, who serves himself gets one, or as many as the offer is for. Each piece that he buys may be wrapped or assembled, which
  // costs less than the piece: fifty sweets earn no fifty massages.
  const bought = pieces.filter(({ id, gross, service }) => !service && !isPresent(rule, cents.get(id), gross));
  const fewer = new Set<string>();
  for (const [named, members] of Map.groupBy(reduced, (each) => each.named)) {
    const free = members
      .map(({ piece }) => piece)
      .filter(({ id, gross, selfServed }) => selfServed && isPresent(rule, cents.get(id), gross));
    const worthIt = bought.filter((one) => free.every((each) => each.service && priceOf(each) <= priceOf(one)));
    const forPieces = Math.floor(quantityOf(worthIt));
    const most = Math.max(1, Number(named?.quantidadeMaiorQue ?? 0), forPieces);
    if (!named || quantityOf(free) <= most) continue;
    for (const [{ id, gross }, part] of cheapest(most, free)) {
      cents.set(id, proportion(part, cents.get(id)!, gross));
      fewer.add(id);
    }
  }
  const plain = reduced.filter(({ entry }) => !entry).map(({ piece }) => piece);
  if (Number(rule.descontoValor ?? 0) > 0 && plain.length) {
    const weights = plain.map(rest);
    const parts = share(Math.min(toCents(rule.descontoValor), addCents(weights)), weights);
    plain.forEach((piece, index) => give(piece, parts[index]));
  }

  for (const [id, less] of agreed) if (cents.has(id)) cents.set(id, Math.max(0, cents.get(id)! - less));

  const cap = toCents(rule.descontoMaximoValor);
  const ids = [...cents.keys()];
  let parts = [...cents.values()];
  const isCapped = cap > 0 && addCents(parts) > cap;
  if (isCapped) parts = share(cap, parts);
  const inMoney = Number(rule.descontoValor ?? 0) > 0;
  const percents = reduced
    .filter(
      ({ piece, entry }) =>
        !isCapped &&
        !entry?.discountValue &&
        !entry?.pagas &&
        (entry || !inMoney) &&
        !taken?.get(piece.id) &&
        !fewer.has(piece.id) &&
        !agreed.has(piece.id),
    )
    .map((each) => [each.piece.id, percentOfEntry(each)] as const);
  return {
    rule,
    cents: addCents(parts),
    shares: new Map(ids.map((id, index) => [id, parts[index]])),
    percents: new Map(percents),
  };
}

/** The discount in proportion to the price of the reduced lines. */
function rateOf({ cents, shares }: Found, pieces: readonly Piece[]): number {
  return cents / addCents(pieces.filter(({ id }) => shares.get(id)).map(({ gross }) => gross));
}

const givesPieces = ({ itens = [] }: DescontoJson): boolean => itens.some(({ pagas }) => pagas);

/**
 * Combines the rules. Each line gets one: that of highest priority, then the one with the larger discount, so that several offers can apply to
 * one sale. Rules that can be combined are added. A free piece is little for each of the pieces that it takes, so it is tried first as well.
 */
export function bestOf(rules: readonly DescontoJson[], sale: Sale): Found | undefined {
  const held = rules.filter((rule) => !isCoupon(rule) && holds(rule, sale));
  const best = combined(held, sale, (found) => rateOf(found, sale.pieces));
  if (held.length < 2 || !held.some(givesPieces)) return best;
  const other = combined(held, sale, (found) => Number(givesPieces(found.rule)) + rateOf(found, sale.pieces));
  return best && other && other.cents > best.cents ? other : best;
}

function combined(held: readonly DescontoJson[], sale: Sale, worth: (found: Found) => number): Found | undefined {
  const taken = new Map<string, Cents>();
  const chosen: Found[] = [];
  for (const adds of [false, true]) {
    let left = held.filter(({ cumulativo = false }) => cumulativo === adds);
    while (left.length) {
      const [first, ...others] = left
        .map((rule) => discountOf(rule, sale.pieces, taken))
        .filter(({ cents }) => cents > 0)
        .sort((a, b) => (b.rule.prioridade ?? 0) - (a.rule.prioridade ?? 0) || worth(b) - worth(a));
      if (first) chosen.push(first);
      for (const [id, cents] of first?.shares ?? []) taken.set(id, (taken.get(id) ?? 0) + cents);
      left = others.map(({ rule }) => rule);
    }
  }
  if (chosen.length < 2) return chosen[0];
  const nome = [...new Set(chosen.map(({ rule }) => rule.nome))].join(", ");
  // Report a rule for first purchases as the main one, so that it is not given again.
  const { id, somentePrimeiraCompra } = (chosen.find(({ rule }) => rule.somentePrimeiraCompra) ?? chosen[0]).rule;
  return {
    rule: { id, nome, somentePrimeiraCompra },
    ruleIds: [...new Set(chosen.map(({ rule }) => rule.id!))],
    cents: addCents([...taken.values()]),
    shares: taken,
    percents: new Map(
      [...taken.keys()].flatMap((id) => {
        const from = chosen.filter(({ shares }) => shares.get(id));
        const percent = from.length === 1 ? from[0].percents.get(id) : undefined;
        return percent === undefined ? [] : [[id, percent] as const];
      }),
    ),
  };
}
