/** Months of contracts that are paid before anybody is charged for them. Kept as credit, they would be asked for again. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { CONTRACT } from "../../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { isLatest } from "../../contracts/shared/cycles.ts";
import { renew } from "../../contracts/shared/renewal.ts";
import { orders } from "../../orders/shared/orders.ts";
import { titles } from "../../titles/shared/titles.ts";
import { paidOn } from "../shared/statementLines.ts";
import { type Asked, listed } from "./asked.ts";
import { invoiceOf, invoiceOfSale, type Invoice, owedIn } from "./invoices.ts";
import { letterFor, payTogether } from "./paying.ts";

/** Nobody pays more than a year ahead. */
const MOST = 12;

/** What its next cycle costs, as far as that is known. */
const nextCost = ({ valorTotal, contract }: PedidoJson): Cents => toCents(valorTotal) - toCents(contract?.proporcional);

export const isRunning = (one: PedidoJson): boolean =>
  isLatest(one) && (one.contract?.status ?? "CONTRACT_STATUS_ACTIVE") === "CONTRACT_STATUS_ACTIVE";

/** Whether so much, which came beyond what the customer owes, pays the next cycles of his contracts; how it is told and done. */
export function monthsAhead(asked: Asked, person: string, more: Cents, account: readonly Invoice[] = []) {
  const { context, line, paid } = asked;
  const running = orders(context)
    .list({ match: { tipo: CONTRACT, "pessoa.id": person } })
    .filter((one) => isRunning(one) && one.contract?.recurrenceDueDate && !one.contract.autoRenewDisabled);
  const timesOf = (contracts: readonly PedidoJson[]) => more / addCents(contracts.map(nextCost));
  const contracts = [running, ...running.map((one) => [one])].find((some) => {
    const times = timesOf(some);
    return times >= 1 && times <= MOST && Number.isInteger(times);
  });
  if (!contracts) return undefined;
  const times = timesOf(contracts);
  const what = times > 1 ? `as próximas ${times} cobranças` : "a próxima cobrança";
  return {
    text: `${asked.money(more)} pagam adiantado ${what} de ${listed(contracts.map(documentLabel))}.`,
    about: contracts.map(({ id }) => id),
    agree() {
      const next = contracts.flatMap((contract) => {
        let last = contract;
        return Array.from({ length: times }, () => (last = renew(context, last.id!)));
      });
      const all = [...account, ...next.map((one) => invoiceOfSale(context, one, paidOn(line)))];
      // A price that falls meanwhile leaves something.
      const left = paid - owedIn(all);
      const letter = left > 0 && titles(context).get(letterFor(context, person, fromCents(left), "Pago adiantado"));
      payTogether(context, line, letter ? [...all, invoiceOf(letter, dayOf(line.data!))] : all);
    },
  };
}
