/**
 * Who takes other trousers for a returned shirt pays the difference. A cashier who enters a shirt again keeps it, and one who enters that
 * the customer got her money back keeps all of it; returns and stock are as many as ever. So may the fee of a delivery stay out of its sale, that
 * of a table entered as if its guests had stood at the counter, or one piece more of those that she has tried at home; and who pays the full
 * price in cash may be entered as if he had got the discount for cash.
 * What such things cost or bring in cash is held against his own weeks before. Shops do it differently, and what changes at colleagues'
 * tills as well is the season's.
 */
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { addCents, asPercent, fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isCash, isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { tellsAgain, weeksBefore, type Note, type ToldSums } from "../../core/weekWord.ts";
import { isBooked, isReturn, principalOf } from "../titles/shared/debt.ts";
import { titles } from "../titles/shared/titles.ts";
import { SALE } from "./shared/saleTitles.ts";
import { goneFrom } from "./shared/seenTotals.ts";

/** From so much in each week on, if it is so many times what chance would do with at least so many of them. */
const [OF_WEEK, BY_CHANCE, FEWEST] = [100_00, 3.5, 5];
const KNOWN = "gateway.ExtraCash";
/** So many weeks are held against at least so many before them: a little in each shows only after some. */
const [WEEKS, FEWEST_BEFORE, MOST_WEEKS] = [[1, 2, 4], 3, 10];

/** Returns or deliveries of a week at somebody's till, and how much cash they have cost: less than nothing if they have brought some. */
export interface Dealt {
  count: number;
  /** What the cash depends on. */
  worth: number;
  cost: Cents;
  /** The sum of the squares of all amounts of cash, or of how far each is from what is usual, and then the sum of these distances. */
  squares: number;
  off?: Cents;
}
/** By colleague. */
export type DealtBy = Record<string, Dealt>;

const kinds = {
  paid: ["Diferenças de trocas recebidas em dinheiro", "devoluções"],
  refunded: ["Devoluções pagas em dinheiro", "devoluções"],
  fees: ["Taxas de entrega recebidas em dinheiro", "entregas"],
  service: ["Taxas de serviço que faltam em vendas pagas em dinheiro", "vendas"],
  gone: ["Itens tirados de vendas antes do pagamento", "vendas"],
  left: ["Itens tirados de vendas pagas em dinheiro", "vendas"],
  returned: ["Devoluções que baixaram contas pagas em dinheiro", "contas"],
  off: ["Descontos por pagar em dinheiro", "vendas"],
} as const;
/** Each discount of a way to pay has weeks of its own, from the first one on in which somebody gave it: "off cash 10". */
type Kind = Exclude<keyof typeof kinds, "off"> | `off ${string}`;
type Week = Partial<Record<Kind, DealtBy>>;

/** What depends on the season, or on how many have heard of an offer, only colleagues' customers tell. */
const needsColleagues = (kind: Kind): boolean => kind === "returned" || kind === "gone" || kind.startsWith("off ");

const together = (all: readonly Dealt[]): Dealt => ({
  count: addCents(all.map(({ count }) => count)),
  worth: addCents(all.map(({ worth }) => worth)),
  cost: addCents(all.map(({ cost }) => cost)),
  squares: all.reduce((sum, { squares }) => sum + squares, 0),
  off: addCents(all.map(({ off = 0 }) => off)),
});

/** How far they are spread, without that all of them are farther from what is usual. */
const spreadOf = ({ count, squares, off = 0 }: Dealt): number => squares - off ** 2 / count;

/** How much more they have cost than as many did before. */
const beyond = (now: Dealt, before: Dealt): Cents =>
  before.worth ? Math.round(now.cost - (now.worth * before.cost) / before.worth) : 0;

/** What they have cost somebody's till in a week, and would have before, if the difference is neither chance nor the season. */
export function costsMore(weeks: readonly DealtBy[], name: string): { now: Cents; usual: Cents } | undefined {
  for (const count of WEEKS) {
    const parted = (one: string) =>
      [weeks.slice(-count), weeks.slice(0, -count)].map((part) => part.flatMap((all) => all[one] ?? []));
    const [lately, past] = parted(name) as [Dealt[], Dealt[]];
    const [now, before] = [together(lately), together(past)];
    if (past.length < FEWEST_BEFORE) return undefined;
    if (now.count < FEWEST || before.count < FEWEST) continue;
    const others = Object.keys(weeks.at(-1)!).filter((one) => one !== name);
    const season = others.map((one) => {
      const [own, then] = parted(one).map(together) as [Dealt, Dealt];
      return own.worth ? beyond(own, then) / own.worth : 0;
    });
    const more = Math.round(beyond(now, before) - now.worth * Math.max(0, ...season));
    const spread = (spreadOf(now) + spreadOf(before)) / (now.count + before.count);
    const doubt = Math.sqrt(spread * now.count * (1 + now.count / before.count));
    if (more >= OF_WEEK * Math.max(2, count) && more > BY_CHANCE * doubt)
      return { now: Math.round(now.cost / count), usual: Math.round((now.cost - more) / count) };
  }
  return undefined;
}

/** So much of what is sold leaves again wherever somebody has begun to serve tables, or to enter goods while customers still choose. */
const LEAVES_ANYWHERE = 0.05;

/** What was paid to somebody in cash, and what its way to pay took off. */
interface PaidInCash {
  userId?: string;
  kind?: Kind;
  cents: Cents;
  off: Cents;
}

/** What somebody's customers had in a week, and the service fees of it. */
interface Served {
  cents: Cents;
  fee: Cents;
}

export class ExtraCash {
  private readonly context: Context;
  private readonly nameOf: (id?: string) => string;
  private readonly week: Week = {};
  private readonly paid: PaidInCash[] = [];
  /** By who has received it. */
  private readonly served = { cash: new Map<string, Served[]>(), card: new Map<string, Served[]>() };

  /** `nameOf` names those who are to be told of. */
  constructor(context: Context, nameOf: (id?: string) => string, from: string, until: string) {
    this.context = context;
    this.nameOf = nameOf;
    const conditions = between("createdAt", from, until);
    const letters = context.records(CartaCreditoSchema).list({ match: { origem: "DEVOLUCAO" }, conditions });
    for (const { userId, valor } of letters)
      for (const kind of ["paid", "refunded"] as const) this.put(kind, userId, toCents(valor), 0);
    const match = { source: "DEVOLUCAO", tipoPagamento: "DINHEIRO" };
    for (const { userId, valor } of context.records(MovimentoCaixaSchema).list({ match, conditions }))
      if (Number(valor) < 0) this.put("refunded", userId, -toCents(valor), -toCents(valor));
    this.addReturned(between("dataHoraQuitacao", from, until));
  }

  /** What came back of goods on account that were then paid in cash. */
  private addReturned(conditions: FilterConditionJson[]): void {
    const match = { tipo: "rec", origem: SALE, situacao: "QUITADO" } as const;
    for (const { pagamentos = [], valor } of titles(this.context).list({ match, conditions })) {
      const booked = pagamentos.filter(isBooked);
      const inCash = booked.findLast((payment) => payment.tipoPagamento === "DINHEIRO" && !isReturn(payment));
      const back = addCents(booked.filter(isReturn).map(principalOf));
      if (inCash) this.put("returned", inCash.userId, toCents(valor), back, 0);
    }
  }

  private put(kind: Kind, userId: string | undefined, worth: Cents, cost: Cents, usual?: Cents): void {
    const name = this.nameOf(userId);
    if (!name) return;
    const week = (this.week[kind] ??= {});
    const known = week[name] ?? { count: 0, worth: 0, cost: 0, squares: 0 };
    const off = usual === undefined ? 0 : cost - usual;
    const squares = usual === undefined ? cost ** 2 : off ** 2;
    week[name] = together([known, { count: worth ? 1 : 0, worth, cost, squares, off }]);
  }

  /** What was paid beside a letter, and for a delivery. For something far dearer than what came back, it is no difference. */
  add(sale: PedidoJson): void {
    const payments = sale.pagamentos?.filter(isEffective) ?? [];
    const byLetter = payments.filter(({ tipoPagamento }) => tipoPagamento === "CARTA CREDITO");
    const worth = addCents(byLetter.map(({ valorPago }) => toCents(valorPago)));
    const inCash = payments.filter(isCash);
    const cash = addCents(inCash.map((payment) => keptCents(sale, payment)));
    if (worth && cash) this.put("paid", byLetter[0]!.userId, 0, -Math.min(worth, cash));
    if (cash && sale.delivery?.address?.address) this.put("fees", inCash[0]!.userId, 1, -toCents(sale.valorFrete));
    if (cash && sale.tipo !== "os") this.addLeft(sale, inCash[0]!.userId);
    if (payments.length && sale.tipo !== "os") this.addGone(sale, (inCash[0] ?? payments[0]!).userId);
    for (const { userId, formaPagamentoId, descontoValor, valorPago } of inCash) {
      const off = toCents(descontoValor);
      const cents = toCents(valorPago) + off;
      const kind = off ? (`off ${formaPagamentoId} ${Math.round(asPercent(off, cents))}` as const) : undefined;
      this.paid.push({ userId, kind, cents, off });
    }
    if (payments.length && sale.tipo !== "os" && !sale.delivery?.address?.address) {
      const [served, { userId = "" }] = [this.served[cash ? "cash" : "card"], inCash[0] ?? payments[0]!];
      const fee = sale.consumptionControl?.number ? toCents(sale.acrescimoValor) : 0;
      served.set(userId, [...(served.get(userId) ?? []), { cents: toCents(sale.valorSubtotal), fee }]);
    }
  }

  /** Guests who pay by card pay the fee as often, and who works at the counter gets none from either. */
  private addService(): void {
    for (const [userId, byCard] of this.served.card) {
      const whole = addCents(byCard.map(({ cents }) => cents));
      const rate = whole ? addCents(byCard.map(({ fee }) => fee)) / whole : 0;
      if (byCard.length >= FEWEST)
        for (const { cents, fee } of this.served.cash.get(userId) ?? [])
          this.put("service", userId, cents, Math.round(cents * rate) - fee);
    }
  }

  private addOff(): void {
    for (const kind of new Set(this.paid.flatMap((one) => one.kind ?? [])))
      for (const { userId, cents, off, ...own } of this.paid)
        this.put(kind, userId, cents, own.kind === kind ? off : 0);
  }

  /**
   * Some enter goods while customers still choose, in each week as often, however these pay. Who has kept the cash of somebody who is gone may pay
   * the small rest of it with his own card.
   */
  private addGone(sale: PedidoJson, receiver = ""): void {
    const gone = goneFrom(sale);
    const asked = toCents(sale.valorTotal) + addCents(gone.map(([, cents]) => cents));
    for (const id of new Set([receiver, sale.userId])) this.put("gone", id, asked, 0);
    for (const [id, cents] of gone) this.put("gone", id, 0, cents);
  }

  /** Customers who try goods at home bring about half of them back, and one more may be said to have come. */
  private addLeft(sale: PedidoJson, receiver?: string): void {
    const gone = goneFrom(sale);
    const own = addCents(gone.flatMap(([id, cents]) => (id === receiver ? cents : [])));
    const asked = toCents(sale.valorTotal) + addCents(gone.map(([, cents]) => cents));
    if (own) this.put("left", receiver, asked, own, asked / 2);
  }

  lines(note: Note): string[] {
    this.addService();
    this.addOff();
    const { context, week } = this;
    const weeks = [...weeksBefore(context, note, KNOWN, week, MOST_WEEKS), week];
    const told = structuredClone(context.store.get(KNOWN, context.orgId, "told")?.data ?? {}) as unknown as ToldSums;
    const lines = (Object.entries(week) as [Kind, DealtBy][]).flatMap(([kind, own]) => {
      const [what, of] = kinds[kind.split(" ")[0] as keyof typeof kinds];
      const names = Object.keys(own).flatMap((name) => {
        const moreOf = (one: Kind) => {
          const all = week[one] ?? {};
          if (needsColleagues(one) && Object.keys(all).length < 2) return undefined;
          const more = costsMore(
            weeks.map((each) => each[one] ?? {}),
            name,
          );
          const isUsual = one === "gone" && more && more.now < LEAVES_ANYWHERE * all[name]!.worth;
          return isUsual ? undefined : more;
        };
        const more = kind === "left" && moreOf("gone") ? undefined : moreOf(kind);
        // Where customers try goods at home, they do each week.
        if (kind === "left" && own[name]!.count < FEWEST) return [];
        if (!more || !tellsAgain(told, `${kind} ${name}`, more.now - more.usual)) return [];
        const [now, usual] = [more.now, more.usual].map((cents) => formataDinheiro(fromCents(Math.abs(cents))));
        return `${name} ${now} (antes, com tantas ${of}, ${usual})`;
      });
      return names.length ? `${what}, por semana: ${someOf(names)}` : [];
    });
    note(KNOWN, "told", told);
    return lines;
  }
}
