/**
 * What titles add to the sums of their amounts in the income statement: what changed in a later month, fines, discounts,
 * and what was paid of titles that belong to several accounts.
 */
import { ContasSchema, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { storedAs } from "../../../src/core/money/currencies.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { percentOf, proportion, share, toCents, type Cents } from "../../../src/core/money/money.ts";
import { OUTSIDE } from "../../../src/modules/cash/shared/incomeStatement.ts";
import { isPassedOn } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { titleSourceFacts } from "../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../core/context.ts";
import { advanceIn } from "../titles/shared/advances.ts";
import { findLetter } from "../titles/shared/creditLetters.ts";
import { isBooked, isReturn, moneyFor, principalLeft, principalOf } from "../titles/shared/debt.ts";
import { settlesBoth } from "../titles/shared/owedBack.ts";
import { replacedBy, successorId, withSiblings } from "../titles/shared/successors.ts";
import { difference, earnedAt } from "../titles/shared/titles.ts";
import type { Entry, Wanted } from "./earnings.ts";
import { isCustomersMoney } from "./letterEntries.ts";
import { CARD_FEES, DISCOUNTS, INTEREST_PAID, INTEREST_RECEIVED } from "./shared/standardChart.ts";
import { accountCalled, placesOf, usualPlaces, type Places } from "./shared/usualPlaces.ts";

const LATE = "Multa, juros e descontos";
const SETTLED = "Descontado";

/** A part of an amount, with its account and cost centre. */
interface Share {
  place: Places;
  cents: Cents;
}

/** What an acquirer owes, less his fee, for a sale or for a debt that was paid by card. */
const isAcquirers = ({ origem, tipoPagamento }: ContasJson): boolean => {
  const { heldBy, countsItself } = titleSourceFacts(origem);
  return Boolean(heldBy) && (!countsItself || isPassedOn(tipoPagamento));
};

const total = (shares: readonly Share[]) => shares.reduce((sum, { cents }) => sum + cents, 0);

/** The amount, shared out like `shares`. */
function sharedLike(shares: readonly Share[], amount: Cents): Share[] {
  const parts = share(
    amount,
    shares.map(({ cents }) => cents),
  );
  return shares.map(({ place }, index) => ({ place, cents: parts[index]! }));
}

export function* titleEntries(context: Context, { start, currency }: Wanted): Generator<Entry> {
  const titles = context.records(ContasSchema);
  const movements = context.records(MovimentoCaixaSchema);
  const wallets = new Set(
    context
      .records(PaymentMethodSchema)
      .listWithHidden({ match: { usarCarteiraCashback: true } })
      .map(({ id }) => id),
  );
  const [income, costs] = [true, false].map((isIncome) => usualPlaces(context, isIncome)) as [Places, Places];
  const fees = placesOf(accountCalled(context, CARD_FEES), costs);
  const [received, paid, discounts] = [INTEREST_RECEIVED, INTEREST_PAID, DISCOUNTS].map((name) =>
    accountCalled(context, name),
  ) as [Places, Places, Places];
  const outside = new Set(
    context
      .records(PlanoContaSchema)
      .list({ match: { tipo: OUTSIDE } })
      .map(({ id }) => id),
  );
  /** What is let off of a bill is income; of a loan or a machine, which are no expense, it is none. */
  const letOff = (title: ContasJson): Places => (outside.has(title.planoContaId) ? {} : discounts);
  const usualOf = ({ tipo }: ContasJson) => (tipo === "pag" ? costs : income);
  /** The named account, or that of the title; the cost centre is always the title's. */
  const placeOf = (title: ContasJson, { planoContaId }: Places = {}): Places => ({
    planoContaId: planoContaId || title.planoContaId,
    centroCustoId: title.centroCustoId,
  });
  const interestOf = (title: ContasJson) => placeOf(title, title.tipo === "pag" ? paid : received);

  /** The titles that a joined one has replaced, also if it was taken apart since. */
  const partsOf = (title: ContasJson): ContasJson[] =>
    title.reuniuIds?.length ? titles.list({ match: { id: title.reuniuIds } }) : replacedBy(context, title);

  /** What was open of a title when another one replaced it. */
  const leftFor = (part: ContasJson, { createdAt = "" }: ContasJson): Cents =>
    part.faturaId
      ? principalLeft(part)
      : toCents(part.valor) -
        (part.pagamentos ?? [])
          .filter((payment) => isBooked(payment) && (payment.createdAt ?? "") < createdAt)
          .reduce((sum, payment) => sum + principalOf(payment), 0);

  /**
   * To which accounts and cost centres an amount of the title belongs. Fine and interest of the late sale in it were earned with that sale, so they
   * are told apart for money alone.
   */
  function madeOf(title: ContasJson, amount: Cents, isMoney = false): Share[] {
    if (titleSourceFacts(title.origem).gathers) {
      const shares = oldShares(title, isMoney);
      if (total(shares)) return sharedLike(shares, amount);
    }
    const late = isMoney ? proportion(toCents(title.encargos), amount, toCents(title.valor)) : 0;
    const charges = late ? [{ place: interestOf(title), cents: late }] : [];
    const sold = amount - late;
    if (!title.rateioContaId) return [{ place: placeOf(title), cents: sold }, ...charges];
    const other = percentOf(sold, title.rateioPercentual);
    return [
      { place: placeOf(title), cents: sold - other },
      { place: placeOf(title, { planoContaId: title.rateioContaId }), cents: other },
      ...charges,
    ];
  }
  const oldShares = (title: ContasJson, isMoney = false): Share[] =>
    partsOf(title).flatMap((part) => madeOf(part, leftFor(part, title), isMoney));

  const sign = ({ tipo }: ContasJson) => (tipo === "pag" ? -1 : 1);
  const entry = (
    title: ContasJson,
    { place, cents }: Share,
    days: Pick<Entry, "accrual" | "cash">,
    what: string,
  ): Entry => ({
    ...days,
    planoContaId: place.planoContaId ?? "",
    centroCustoId: place.centroCustoId ?? "",
    cents: sign(title) * cents,
    what: `${what}: ${title.descricao}`,
    person: title.pessoaNome,
  });

  /** What has changed after the title's month counts on its own day, and not in that month. */
  function* changes(title: ContasJson): Generator<Entry> {
    const { heldBy, countsItself } = titleSourceFacts(title.origem);
    const isElsewhere = Boolean(heldBy) && !countsItself;
    for (const { em: accrual, valor, vendido } of title.mudancas ?? []) {
      const [net, sold] = [toCents(valor), toCents(vendido)];
      const moved = function* (shares: Share[]) {
        for (const { place, cents } of shares) {
          yield entry(title, { place, cents }, { accrual }, "Mudança");
          yield entry(title, { place, cents: -cents }, { accrual: earnedAt(title) }, "Antes da mudança");
        }
      };
      if (!isAcquirers(title)) yield* moved(madeOf(title, net));
      else {
        yield* moved([{ place: { ...placeOf(title), planoContaId: fees.planoContaId }, cents: net - sold }]);
        if (!isElsewhere) yield* moved([{ place: placeOf(title), cents: sold }]);
        // The debt was earned with another title, and is lost now. A payment that is taken back opens that one again.
        else if (title.origemChave) yield entry(title, { place: placeOf(title), cents: sold }, { accrual }, "Perda");
      }
    }
  }

  /** When a payment came in, and was taken back. Reductions that moved to another title have no such time. */
  const turnsOf = (payment: PagamentoJson): { at?: string; times: 1 | -1 }[] => {
    const { dataHora = "", canceladoEm } = payment;
    if (isBooked(payment)) return [{ at: dataHora, times: 1 }];
    if (!canceladoEm || dayOf(canceladoEm) === dayOf(dataHora)) return [];
    return [
      { at: dataHora, times: 1 },
      { at: canceladoEm, times: -1 },
    ];
  };

  const gifts = new Map<string, boolean>();
  /** Whether a letter paid that the company had given away. All others were the customer's money already. */
  const isFromGift = ({ cartaCreditoId: id = "" }: PagamentoJson): boolean => {
    if (!id) return false;
    const letter = findLetter(context, id);
    if (!gifts.has(id)) gifts.set(id, !letter || !isCustomersMoney(context, letter));
    return gifts.get(id)!;
  };

  /**
   * Where stands what has settled a part of the title without money: an advance that was no expense when it was given, or what the other side owed.
   * The title has cost, or earned, that part all the same.
   */
  function settledFrom(title: ContasJson, payment: PagamentoJson): Places | undefined {
    if (settlesBoth(payment)) return title;
    const id = advanceIn(payment);
    const given = id ? (movements.find(id) ?? titles.find(id)) : undefined;
    return given && outside.has(given.planoContaId) ? given : undefined;
  }

  /** Fine, interest and discounts. Only the first two bring money. */
  function* extras(title: ContasJson): Generator<Entry> {
    for (const payment of title.pagamentos ?? []) {
      const late = toCents(payment.valorMulta) + toCents(payment.valorJuros);
      const discount = toCents(payment.valorDesconto);
      const settled = discount ? settledFrom(title, payment) : undefined;
      const isGift = wallets.has(payment.formaPagamentoId) || isFromGift(payment);
      for (const { at, times } of turnsOf(payment)) {
        if (late) {
          const there = { place: interestOf(title), cents: times * late };
          const from = moneyOf(title, payment);
          yield entry(title, there, { accrual: at, ...(from && { cash: at }) }, LATE);
          if (from) yield entry(title, { place: from, cents: -times * late }, { cash: at }, LATE);
        }
        if (settled) {
          yield entry(title, { place: placeOf(title), cents: times * discount }, { cash: at }, SETTLED);
          if (settled !== title)
            yield entry(title, { place: settled, cents: -times * discount }, { accrual: at, cash: at }, SETTLED);
        } else if (discount) {
          const named = isAcquirers(title) ? fees : title.tipo === "pag" && !isReturn(payment) ? letOff(title) : {};
          const shares = named.planoContaId
            ? [{ place: placeOf(title, named), cents: discount }]
            : madeOf(title, discount);
          for (const { place, cents } of shares)
            yield entry(title, { place, cents: -times * cents }, { accrual: at }, LATE);
        }
        if (isGift)
          for (const { place, cents } of madeOf(title, toCents(payment.valor)))
            yield entry(title, { place, cents: -times * cents }, { accrual: at }, "Pago com crédito do cliente");
      }
    }
  }

  /** Where the money of a payment stands in the books; nothing if none came, or if somebody has moved it to another account. */
  function moneyOf(title: ContasJson, { movimentoCaixaId = "" }: PagamentoJson): Places | undefined {
    const movement = movimentoCaixaId ? movements.find(movimentoCaixaId) : undefined;
    if (!movement || movement.aReceber) return undefined;
    const own = title.planoContaId || usualOf(title).planoContaId;
    return (movement.planoContaId ?? "") === (own ?? "") ? movement : undefined;
  }

  /** Shares the money that came for a title of several accounts; the last payment brings the rest. */
  function* payments(all: readonly ContasJson[], shares: readonly Share[]): Generator<Entry> {
    const turns = all
      .flatMap((title) =>
        (title.pagamentos ?? [])
          .filter((payment) => !isReturn(payment))
          .flatMap((payment) => turnsOf(payment).map((turn) => ({ ...turn, title, payment }))),
      )
      .toSorted((a, b) => (a.at ?? "").localeCompare(b.at ?? ""));
    let sum = 0;
    let before = sharedLike(shares, 0);
    for (const { at: cash, times, title, payment } of turns) {
      const amount = times * moneyFor(payment);
      sum += amount;
      const now = sharedLike(shares, sum);
      const from = moneyOf(title, payment);
      if (from) {
        yield entry(title, { place: from, cents: -amount }, { cash }, "Parte de outras contas");
        for (const [index, { place, cents }] of now.entries())
          yield entry(title, { place, cents: cents - before[index]!.cents }, { cash }, "Parte desta conta");
      }
      before = now;
    }
  }

  /** A joined title counts only by how much it is higher or lower than the old ones; its money belongs to these. */
  function* joined(title: ContasJson): Generator<Entry> {
    const all = withSiblings(context, title);
    const old = oldShares(title);
    if (!old.length) return;
    const changes = all.flatMap(({ mudancas = [] }) => mudancas);
    const change = changes.reduce((sum, { valor }) => sum + toCents(valor), 0);
    const isApart = title.situacao === "CANCELADO";
    const first = (isApart ? 0 : difference(all, partsOf(title))) - change;
    const isHigher = (first || change) > 0;
    const extra = function* (cents: Cents, accrual?: string) {
      const isLowered = !isHigher && isAcquirers(partsOf(title)[0]!);
      const shares = isHigher
        ? [{ place: interestOf(title), cents }]
        : isLowered
          ? [{ place: { ...placeOf(title), planoContaId: fees.planoContaId }, cents }]
          : sharedLike(old, cents);
      for (const one of shares) yield entry(title, one, { accrual }, "Diferença das contas reunidas");
    };
    if (first) yield* extra(first, earnedAt(title));
    for (const { em, valor } of changes) yield* extra(toCents(valor), em);
    const higher = isHigher ? first + (isApart ? 0 : change) : 0;
    const paid = oldShares(title, true);
    yield* payments(all, higher > 0 ? [...paid, { place: interestOf(title), cents: higher }] : paid);
  }

  const query = {
    match: { tipoMoeda: storedAs(currency) },
    conditions: [
      { fieldName: "apuradoAte", fieldType: "DATE_TIME", operator: "GTE", value: start.toISOString() } as const,
    ],
  };
  // A title that was deleted after its cancellation goes on counting in the months before.
  const gone = titles.hidden(query).map(({ data }) => data);
  const seen = new Set<string>();
  for (const title of [...titles.list(query), ...gone.filter(({ situacao }) => situacao === "CANCELADO")]) {
    yield* extras(title);
    if (titleSourceFacts(title.origem).gathers) {
      const id = successorId(title);
      if (!seen.has(id)) yield* joined(title);
      seen.add(id);
      continue;
    }
    const { heldBy, countsItself } = titleSourceFacts(title.origem);
    if (heldBy || countsItself) yield* changes(title);
    if (!title.rateioContaId && !title.encargos) continue;
    yield* payments([title], madeOf(title, toCents(title.valor), true));
    if (!title.rateioContaId || title.situacao === "CANCELADO") continue;
    const shares = madeOf(title, toCents(title.valor));
    yield entry(
      title,
      { place: placeOf(title), cents: -total(shares) },
      { accrual: earnedAt(title) },
      "Parte de outra conta",
    );
    for (const one of shares) yield entry(title, one, { accrual: earnedAt(title) }, "Parte desta conta");
  }
}
