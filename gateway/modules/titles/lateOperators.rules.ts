/**
 * What cards, vouchers and wallets should have paid. Nobody counts vouchers, and cash that was entered as one is missed by no
 * drawer: its company never pays. Whoever looks after receivables reads once a week who has received such payments.
 */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, sum } from "../../../src/core/money/money.ts";
import { modalityText } from "../../../src/modules/cash/shared/counting.ts";
import { isCard, passedOnTypes } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { isOperators } from "../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { foundAs } from "../cash/shared/fit.ts";
import { closings } from "../cash/shared/drawer.ts";
import { soldFor, titles } from "./shared/titles.ts";

const event = defineEvent({
  key: "financeiro.operadoras.atraso",
  name: "Cartões, vales e carteiras que não pagaram",
  description: "O que operadoras deveriam ter pago há mais de uma semana, e quem recebeu esses pagamentos",
  group: "financeiro",
  permission: "financeiro.contas_receber.altera",
});

const DAYS = 7;
const TOLD = "gateway.LateOperators";

/** As which kinds of money the tills' counts have found what was typed as paid by card. */
function countedAs(context: Context, late: readonly ContasJson[]): ReadonlyMap<ContasJson, string[]> {
  const first = late.map(({ createdAt = "" }) => createdAt).toSorted()[0];
  const since = { fieldName: "dataHoraFinal", operator: "GTE", value: first } as const;
  const counts = first ? closings(context).list({ conditions: [since] }) : [];
  return new Map(
    late.map((title) => {
      const { tipoPagamento: type, createdAt: soldAt } = title;
      return [title, foundAs(counts, { type, amount: soldFor(title), soldAt })];
    }),
  );
}

export function tellLateOperators(context: Context): void {
  const { store, orgId } = context;
  const before = (days: number) => startOf(addDays(today(), -days));
  const ofOperators = (situacao: string, ...conditions: FilterConditionJson[]) => ({
    match: { tipo: "rec", tipoPagamento: passedOnTypes, situacao },
    conditions,
  });
  // Many companies never enter what operators have paid, and others once a week or month, from the bank's file.
  const paidSince = (value: string) =>
    ofOperators("QUITADO", { fieldName: "ultimoPagamentoEm", operator: "GTE", value });
  const [first, newest] = (
    [{ fieldName: "vencimento" }, { fieldName: "ultimoPagamentoEm", direction: "DESC" }] as const
  ).map((order) => titles(context).first({ ...paidSince(before(90)), orderBy: [order] }));
  if (!first || !newest) return;
  // What was due long before they began to enter it tells nothing.
  const [begun] = [first.vencimento!, before(2 * DAYS)].toSorted();
  const last = String(store.get(TOLD, orgId, "last")?.data.until ?? begun);
  if (last > before(2 * DAYS)) return;
  const enteredOn = dayOf(newest.ultimoPagamentoEm!);
  const { match, conditions } = paidSince(startOf(enteredOn));
  // What was paid in advance doesn't tell of all that was due until then.
  const wasDue = { fieldName: "vencimento", operator: "LT", value: startOf(addDays(enteredOn, 1)) } as const;
  const orderBy = [{ fieldName: "vencimento", direction: "DESC" }] as const;
  const lastDue = titles(context).first({ match, conditions: [...conditions, wasDue], orderBy: [...orderBy] });
  const known = lastDue ? dayOf(lastDue.vencimento!) : enteredOn;
  const [until] = [before(DAYS), startOf(addDays(known, 1))].toSorted() as [string, string];
  if (until <= last) return;
  store.put(TOLD, orgId, { id: "last", data: { until } });
  const open = titles(context)
    .list(ofOperators("PENDENTE", { fieldName: "vencimento", operator: "GTE", value: last }))
    .filter((title) => title.vencimento! < until && isOperators(title));
  const kinds = countedAs(context, open);
  // A credit card that was typed as a debit card comes a month later.
  const late = open.filter((title) => !kinds.get(title)!.some(isCard));
  if (!late.length) return;
  const keyOf = ({ pessoaNome, userName }: ContasJson) =>
    `${pessoaNome || "Operadora"}${userName ? `, recebido por ${userName}` : ""}`;
  const money = (list: readonly ContasJson[]) => formataDinheiro(sum(list.map(({ valorAberto }) => valorAberto)));
  const otherwise = late.flatMap((title) => {
    const [kind] = kinds.get(title)!;
    const found = `${formataDinheiro(fromCents(soldFor(title)))} a mais em ${modalityText(kind)}`;
    return kind
      ? `${title.descricao}: o fechamento do caixa tinha ${found}. Se foi pago assim, cancele o pagamento no pedido e receba de novo.`
      : [];
  });
  notify(context, {
    event,
    title: `${money(late)} de cartões, vales e carteiras não chegaram`,
    body: [
      ...[...Map.groupBy(late, keyOf)].map(
        ([name, list]) => `${name}: ${countText(list.length, "conta", "contas")}, ${money(list)}`,
      ),
      ...otherwise,
    ].join("\n"),
    actionUrl: "/contas-receber",
  });
}
everyDay(tellLateOperators);
