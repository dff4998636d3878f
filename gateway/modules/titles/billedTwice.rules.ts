/** Debts that a file has brought from another system, and that the running cycle of a contract asks for as well. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { orders } from "../orders/shared/orders.ts";
import { broughtDebt, titleLabel, titles } from "./shared/titles.ts";

/** The contract whose running cycle asks for the same money on the same day. */
export const billedByContract = (
  context: Context,
  { pessoaId, vencimento, valor }: ContasJson,
): PedidoJson | undefined =>
  orders(context)
    .list({ match: { tipo: CONTRACT, situacao: "PENDENTE", "pessoa.id": pessoaId } })
    .find(
      ({ contract, valorTotal }) =>
        contract?.dueDate && dayOf(contract.dueDate) === dayOf(vencimento!) && toCents(valorTotal) === toCents(valor),
    );

const twice = defineEvent({
  key: "financeiro.cobrado_duas_vezes",
  name: "Clientes cobrados duas vezes",
  description: "Uma conta importada e um contrato cobram o mesmo mês",
  group: "financeiro",
  permission: "financeiro.contas_receber.consulta",
});
const TOLD = "gateway.BilledTwice";

/** Whoever types his contracts after he has brought the list of open debts has the running month in both. Each debt is named once. */
export function tellBilledTwice(context: Context): void {
  const { store, orgId } = context;
  const found = titles(context)
    .list({
      match: { tipo: "rec", situacao: "PENDENTE" },
      conditions: [broughtDebt, { fieldName: "vencimento", operator: "GTE", value: startOf(today()) }],
    })
    .filter(({ id = "", pessoaId }) => pessoaId && !store.get(TOLD, orgId, id))
    .flatMap((title) => {
      const contract = billedByContract(context, title);
      return contract ? [{ id: title.id!, text: `${documentLabel(contract)} e ${titleLabel(title)}.` }] : [];
    });
  if (!found.length) return;
  context.transaction(() => {
    for (const { id } of found) store.put(TOLD, orgId, { id, data: {} });
    notify(context, {
      event: twice,
      title: `${countText(found.length, "mês é cobrado", "meses são cobrados")} duas vezes: pela conta importada e pelo contrato`,
      body: ["Exclua as contas importadas, se são do contrato.", ...found.slice(0, 10).map(({ text }) => text)].join(
        "\n",
      ),
      actionUrl: "/contas-receber",
    });
  });
}
everyDay(tellBilledTwice);
