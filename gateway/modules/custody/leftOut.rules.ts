/** What was lent stays lent in the books after its contract has ended, and no count misses it: the word of the week names it once. */
import { CustodiaSchema } from "#schema/custodia/custodia_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, lineTotal, toCents, type Cents } from "../../../src/core/money/money.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { joinWeek } from "../../core/weekWord.ts";
import { between } from "../../core/filter.ts";
import { cyclesOf, firstIdOf, isLatest } from "../contracts/shared/cycles.ts";
import { orders } from "../orders/shared/orders.ts";
import { LENDING_RIGHT, listPrice } from "../orders/shared/lines.ts";

/** So long somebody may take to fetch it. */
const DAYS = 7 * 86_400_000;
/** In so many years a contract brings at least what is lent by it. */
const YEARS = 4;
const ACTIVE = "CUSTODIA_STATUS_ATIVA" as const;
const OVER = ["CONTRACT_STATUS_CANCELED", "CONTRACT_STATUS_INACTIVE"] as const;

const isOver = ({ situacao, contract }: PedidoJson): boolean =>
  situacao === "CANCELADO" || OVER.some((status) => status === contract?.status);

interface Left {
  order: PedidoJson;
  /** Who has written the contract, or lent by it. */
  by?: string;
}

/** The contracts that have ended between two moments. */
function endedIn(context: Context, from: string, until: string): Left[] {
  const found = [
    ...orders(context).list({
      match: { tipo: CONTRACT, "contract.status": [...OVER] },
      conditions: between("contract.statusChangedAt", from, until),
    }),
    ...orders(context).list({
      match: { tipo: CONTRACT, situacao: "CANCELADO" },
      conditions: between("dataHoraCancelamento", from, until),
    }),
  ];
  const contracts = new Map(found.map((order) => [firstIdOf(order), order]));
  return [...contracts.values()]
    .filter((order) => isOver(cyclesOf(context, order).findLast(isLatest) ?? order))
    .map((order) => ({ order, by: order.userName }));
}

/** Contracts by which somebody without the right to lend has lent what they hardly bring in years, whoever has written them. */
function givenAwayIn(context: Context, from: string, until: string): Left[] {
  const lent = context.records(CustodiaSchema).list({
    match: { status: ACTIVE, origemTipo: CONTRACT },
    conditions: between("entregueEm", from, until),
  });
  return [...Map.groupBy(lent, ({ contratoId = "" }) => contratoId)].flatMap(([id, pieces]) => {
    const order = orders(context).find(id);
    if (!order || YEARS * 12 * toCents(order.contract?.fullPeriodTotal) >= worthOf(context, order)) return [];
    const lines = [order, ...cyclesOf(context, order)].flatMap(({ produtos = [] }) => produtos);
    const lenders = pieces.flatMap(({ itemId }) => {
      const line = lines.find(({ id: own, contractLineId }) => (contractLineId || own) === itemId);
      return context.users.find(line?.userId ?? order.userId ?? "") ?? [];
    });
    const mayLend = (user: UserJson) => new Context(context.store, { user, orgId: context.orgId }).can(LENDING_RIGHT);
    const lender = lenders.find((user) => !mayLend(user));
    return lender ? [{ order, by: lender.name }] : [];
  });
}

/** What is lent by a contract, at list prices. */
function worthOf(context: Context, order: PedidoJson): Cents {
  const match = { contratoId: firstIdOf(order), status: ACTIVE };
  const pieces = context.records(CustodiaSchema).list({ match });
  return pieces.reduce((sum, { produtoId = "", quantidade = 1 }) => {
    const product = context.records(ProdutoSchema).find(produtoId);
    return sum + (product ? lineTotal(listPrice(context, {}, product), quantidade) : 0);
  }, 0);
}

/** A drill or suit is rented out at the counter for some days, and a cake's stand lent for a party. */
const DAYS_OUT = 30;
/** Parties are planned so long ahead. */
const MOST_AHEAD = 400;

/** Whether somebody has bought again since a day: what is lent to a regular customer, such as a bottle, stays with him. */
const hasBoughtSince = (context: Context, clienteId: string | undefined, day: string): boolean =>
  Boolean(clienteId) &&
  orders(context).exists({
    match: { "pessoa.id": clienteId!, tipo: "ped", situacao: ["PENDENTE", "FECHADO"] },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: startOf(addDays(dayOf(day), 1)) }],
  });

/** What somebody has got with a sale that many days ago, and still has. */
function neverBack(context: Context, from: string, until: string, kind: "locacao" | "comodato"): string {
  const [first, last] = [from, until].map((moment) => addDays(dayOf(moment), -DAYS_OUT));
  const out = context.records(CustodiaSchema).list({
    match: { status: ACTIVE },
    conditions: between("entregueEm", startOf(addDays(first!, -MOST_AHEAD)), startOf(last!)),
  });
  const names = out.flatMap(
    ({ contratoId = "", itemId, origemTipo, produtoNome, clienteId, clienteNome, entregueEm }) => {
      const order = origemTipo === CONTRACT ? undefined : orders(context).find(contratoId);
      if (!order?.produtos?.some((line) => line.id === itemId && line[kind])) return [];
      // What was ordered for a later day has left on that day.
      const left = [entregueEm!, order.previsaoEntrega ?? ""].toSorted().at(-1)!;
      if (dayOf(left) < first! || dayOf(left) >= last!) return [];
      if (kind === "comodato" && hasBoughtSince(context, clienteId, left)) return [];
      return `${produtoNome} ${clienteNome ? `com ${clienteNome} ` : ""}(${formatDatetime(left, "DD/MM")})`;
    },
  );
  const how = kind === "locacao" ? "Alugado" : "Emprestado";
  return names.length ? `${how} há mais de ${DAYS_OUT} dias e não devolvido: ${someOf([...new Set(names)])}` : "";
}
for (const kind of ["locacao", "comodato"] as const)
  joinWeek({
    permission: "vendas.pedido.estorno",
    textOf: (context, from, until) => neverBack(context, from, until, kind),
  });

joinWeek({
  permission: "vendas.pedido.estorno",
  textOf: (context, from, until) => {
    const [first, last] = [from, until].map((moment) => new Date(Date.parse(moment) - DAYS).toISOString());
    const found = [...endedIn(context, first!, last!), ...givenAwayIn(context, first!, last!)];
    const left = [...new Map(found.map((one) => [firstIdOf(one.order), one])).values()]
      .map(({ order, by }) => ({
        worth: worthOf(context, order),
        name: `${order.pessoa?.nome} (por ${by})`,
      }))
      .filter(({ worth }) => worth > 0)
      .toSorted((a, b) => b.worth - a.worth);
    if (!left.length) return "";
    const names = left.map(({ name }) => name);
    const total = formataDinheiro(fromCents(left.reduce((sum, { worth }) => sum + worth, 0)));
    return `Emprestado em ${countText(left.length, "contrato", "contratos")} que já não ${left.length === 1 ? "paga" : "pagam"} por isso, ${total}: ${someOf(names)}`;
  },
});
