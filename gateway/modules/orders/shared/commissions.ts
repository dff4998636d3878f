/** What each person has earned with a sale, which follows from the sale as it stands, and what was given for it. */
import { ContasSchema, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { proportion, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { earnedOf, isEffective, keptCents } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { isBooked } from "../../titles/shared/debt.ts";
import { methodAt, titles } from "../../titles/shared/titles.ts";
import { earnerOf } from "./orders.ts";

export interface Commission {
  kind: "produtos" | "serviços";
  personId: string;
  cents: Cents;
}

/** Whether a payment earns commission; some methods, such as vouchers, don't. */
export function earnsIn(context: Context): (payment: PedidoPagamentoJson) => boolean {
  const methods = context.records(PaymentMethodSchema);
  // Reports ask for thousands of payments, and hardly any method has ever been such a one.
  const always = new Map<string, boolean>();
  return ({ formaPagamentoId: id = "", createdAt }) => {
    if (!always.has(id)) {
      const known = [
        methods.find(id),
        ...(id ? methods.versions(id).map(({ data }) => data as PaymentMethodJson) : []),
      ];
      always.set(id, !known.some((method) => method?.naoGeraComissao));
    }
    return always.get(id)! || !methodAt(context, id, createdAt)?.naoGeraComissao;
  };
}

/** Commissions by person, and apart for products and services. Only closed sales earn; a quote closes when it becomes an order. */
export function commissionsOf(order: PedidoJson, earns: (payment: PedidoPagamentoJson) => boolean): Commission[] {
  if (order.situacao !== "FECHADO" || documentType(order.tipo).isOffer) return [];
  const { produtos = [], servicos = [], pagamentos = [] } = order;
  const earned = earnedOf(order);
  const found = new Map<string, Commission>();
  for (const [index, line] of [...produtos, ...servicos].entries()) {
    const kind = index < produtos.length ? "produtos" : "serviços";
    const personId = earnerOf(order, line);
    const known = found.get(`${kind}:${personId}`) ?? { kind, personId, cents: 0 };
    found.set(`${kind}:${personId}`, { ...known, cents: known.cents + earned[index]! });
  }
  const earners = [...found.values()].filter(({ personId, cents }) => personId && cents > 0);
  if (!earners.length) return [];
  const payments = pagamentos.filter(isEffective);
  const keptOf = (list: readonly PedidoPagamentoJson[]) =>
    list.reduce((sum, payment) => sum + keptCents(order, payment), 0);
  const [part, whole] = [keptOf(payments.filter(earns)), keptOf(payments)];
  return earners
    .map((one) => ({ ...one, cents: whole ? proportion(one.cents, part, whole) : one.cents }))
    .filter(({ cents }) => cents > 0);
}

// --- Payables

export const COMMISSION = "COMISSAO";

/** The payables for one person's commissions of one kind. */
export interface Payables extends Omit<Commission, "cents"> {
  /** Also those that are paid, or part of another title. */
  standing: ContasJson[];
  /** What people have cancelled by hand, which is not owed again. */
  waived: Cents;
}

/** The payables of a sale. What the settlement has cancelled itself has lost its key. */
export function payablesOf(context: Context, orderId: string): Payables[] {
  const found = context.records(ContasSchema).listWithHidden({ match: { origem: COMMISSION, origemId: orderId } });
  const byPerson = Map.groupBy(
    found.filter(({ origemChave }) => origemChave),
    ({ origemChave = "" }) => origemChave.split(":").slice(2, 4).join(":"),
  );
  return [...byPerson].map(([key, all]) => {
    const [kind, personId] = key.split(":") as [Commission["kind"], string];
    const { standing = [], waived = [] } = Object.groupBy(all, ({ situacao }) =>
      situacao === "CANCELADO" ? "waived" : "standing",
    );
    return { kind, personId, standing, waived: waived.reduce((sum, { valor }) => sum + toCents(valor), 0) };
  });
}

/** Whether a sale was changed after this commission, or the one before it, was paid out: later ones have a longer key. */
export const isCorrected = ({ aDescontar, descontou, origemChave = "" }: ContasJson): boolean =>
  Boolean(aDescontar || descontou) || origemChave.split(":").length > 4;

/** How the id of each such payment begins. */
export const REDUCTION = "comissao-";

/** Names what was taken off a payable because another one was paid too much. */
export const reductionPrefix = (titleId: string): string => `${REDUCTION}${titleId}:`;

/** What was taken off other payables because more was paid with this one than its seller has earned. */
export function reductionsFor(
  context: Context,
  { id = "", pessoaId, descontou }: ContasJson,
): { titleId: string; payment: PagamentoJson }[] {
  // Looking through all payables of a seller takes a while, and hardly any commission was ever paid too much.
  if (!descontou) return [];
  const prefix = reductionPrefix(id);
  const found = context.records(ContasSchema).list({
    match: { tipo: "pag", pessoaId },
    conditions: [{ fieldName: "pagamentos[*].id", operator: "CONTAINS", value: prefix }],
  });
  return found.flatMap(({ id: titleId = "", pagamentos = [] }) =>
    pagamentos
      .filter((payment) => payment.id?.startsWith(prefix) && isBooked(payment))
      .map((payment) => ({ titleId, payment })),
  );
}

/** How far a seller's own bill may miss his commissions, in percent: he rounds, and may not know of a return yet. */
const NEARLY = 10;
const BILLED_WITHIN = 60;

/**
 * Commissions for which a typed bill seems to ask once more: representatives send a note of their own for what they have earned, be it for a month
 * or for all that is open.
 */
export function commissionsBilled(context: Context, { pessoaId, valor }: ContasJson): ContasJson[] {
  const owed = titles(context).list({
    match: { tipo: "pag", origem: COMMISSION, pessoaId, situacao: ["PENDENTE", "QUITADO"] },
    conditions: [
      {
        fieldName: "createdAt",
        fieldType: "DATE_TIME",
        operator: "GTE",
        value: startOf(addDays(today(), -BILLED_WITHIN)),
      },
    ],
    orderBy: [{ fieldName: "createdAt" }],
  });
  const billed = toCents(valor);
  const isNear = (list: readonly ContasJson[]) => {
    const earned = list.reduce((cents, one) => cents + toCents(one.valor), 0);
    return earned > 0 && Math.abs(earned - billed) * 100 <= NEARLY * billed;
  };
  const byMonth = Map.groupBy(owed, ({ createdAt = "" }) => dayOf(createdAt).slice(0, 7));
  return [owed.filter(({ situacao }) => situacao === "PENDENTE"), ...byMonth.values()].find(isNear) ?? [];
}

/** What a payable gives its seller in the end: its amount, less what was or will be taken off because of it. */
export const givenWith = (context: Context, title: ContasJson): Cents =>
  reductionsFor(context, title).reduce(
    (cents, { payment }) => cents - toCents(payment.valorDesconto),
    toCents(title.valor) - toCents(title.aDescontar),
  );
