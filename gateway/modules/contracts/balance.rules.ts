/** The remaining balance of a contract, which can be paid back to the customer, or by him, outside of its cycles. */
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId, followRecords } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { orders } from "../orders/shared/orders.ts";
import { isBooked } from "../titles/shared/debt.ts";
import { cancelTitle, makeTitles, titlesOf } from "../titles/shared/titles.ts";
import { contractOf, readContract, settleContract } from "./shared/contract.ts";
import { cyclesOf, firstIdOf } from "./shared/cycles.ts";

const SOURCE = "CONTRATO";

rule(PedidoService.method.settleContractBalance, ({ id = "" }, context) =>
  context.transaction(() => {
    const order = readContract(context, id);
    const { left } = contractOf(context, order).cycles.findLast(({ orderId }) => orderId) ?? { left: 0 };
    if (!left) throw invalid("Este contrato não tem saldo a acertar.");
    const { pessoa, contract } = order;
    const [title] = makeTitles(
      context,
      { tipo: left < 0 ? "pag" : "rec", origem: SOURCE, origemId: firstIdOf(order) },
      [
        {
          key: newId(),
          descricao: `${left < 0 ? "Crédito" : "Saldo"} do contrato nº ${contract?.number || documentLabel(order)}`,
          valor: fromCents(Math.abs(left)),
          vencimento: startOf(today()),
          pessoaId: pessoa?.id,
          pessoaNome: pessoa?.nome,
          pessoaCpfCnpj: pessoa?.cpfCnpj,
        },
      ],
    );
    return { pedido: orders(context).get(id), contaId: title!.id };
  }),
);

/** Cancels unpaid refunds when a contract is reactivated: the credit pays for its next cycles again. */
export function keepCredit(context: Context, firstId: string, since: string): void {
  for (const title of titlesOf(context, SOURCE, firstId))
    if (title.tipo === "pag" && title.createdAt! >= since && !title.faturaId && !title.pagamentos?.some(isBooked))
      cancelTitle(context, title, "O contrato foi reativado");
}

/** Updates the contract's balance when the title that settles it is changed, cancelled or deleted. */
followRecords((store, { typeName }, { org, id }) => {
  if (typeName !== ContasSchema.typeName) return;
  const entry = store.get(typeName, org, id);
  const title = (entry?.data ?? {}) as ContasJson;
  if (title.origem !== SOURCE) return;
  const context = new Context(store, { orgId: org });
  const match = { "contract.firstId": title.origemId };
  const order = context.records(PedidoSchema).first({ match });
  if (!order) return;
  const counts = !entry!.deletedAt && title.situacao !== "CANCELADO";
  const value = counts ? (title.tipo === "pag" ? 1 : -1) * Number(title.valor) : 0;
  let change = 0;
  settleContract(context, order, ({ facts }) => {
    const known = facts.settled?.find(({ titleId }) => titleId === id);
    change = toCents(value) - toCents(known?.value);
    if (!change) return facts;
    const others = (facts.settled ?? []).filter((one) => one !== known);
    return {
      ...facts,
      settled: [...others, { day: known?.day ?? dayOf(title.createdAt ?? new Date()), value, titleId: id }],
    };
  });
  // The balance was moved to the contract into which this one was merged.
  const merged = cyclesOf(context, order).find(({ situacao }) => situacao === "USADO EM MESCLAGEM");
  const heir = orders(context).find(merged?.mesclagemId ?? "");
  if (heir && change)
    settleContract(context, heir, ({ facts }) => ({ ...facts, opening: fromCents(toCents(facts.opening) + change) }));
});
