/** Presents for purchases of a certain amount, where the customer brings the purchase back. */
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { addCents, sum, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { isPresent } from "../orders/shared/discounts.ts";
import { finishedReturnsOf, returnedValues } from "./shared/returns.ts";

/** Tells before the money goes back that the customer would keep a present which came with these goods alone. */
export function keptPresents(context: Context, order: PedidoJson, record: DevolucaoJson): string[] {
  const { produtos = [], servicos = [], descontoAplicado = {}, cupomAplicado = {} } = order;
  // The return at hand is taken out of the finished ones and added once at the end, so its pieces
  // count exactly once, finished or not.
  const back = [...finishedReturnsOf(context, order.id!).filter(({ id }) => id !== record.id), record];
  const broughtBack = (lineId = "") =>
    sum(
      back.flatMap(({ produtos: items = [] }) =>
        items.map((item) => (item.vendaItemId === lineId ? item.quantidade : 0)),
      ),
    );
  // A present counts as kept as soon as fewer pieces are back than were sold: 1 of 2 is still
  // kept.
  const kept = produtos.filter((line) => isPresent(line) && broughtBack(line.id) < Number(line.quantidade));
  if (!kept.length) return [];
  const ids = [...(descontoAplicado.regras ?? []), descontoAplicado.id, cupomAplicado.cupomId].filter(
    (id) => id !== undefined,
  );
  const rules = context.records(DescontoSchema);
  // Rules that are hidden by now are looked up as well, since the sale still names them by id.
  const given = [...rules.list({ ids }), ...rules.hidden({ ids }).map(({ data }) => data)];
  const sold = [...produtos.map(({ valorTotal }) => valorTotal), ...servicos.map(({ total }) => total)];
  // Both sides are summed in whole cents; `back` includes the return at hand, so this is what the
  // customer will have left.
  const left = addCents(sold.map(toCents)) - addCents(Object.values(returnedValues(back)).map(toCents));
  // The highest threshold decides. Without any rule the maximum is -Infinity, so the comparison
  // below is false and nothing is told.
  const least = Math.max(...given.map(({ valorVendaMaiorQue }) => toCents(valorVendaMaiorQue)));
  return left < least
    ? [
        `O cliente fica com o que ganhou pela compra a partir de ${formataDinheiro(least / 100)}: ${kept.map(({ nome }) => nome).join(", ")}. Se isso também volta, inclua na devolução.`,
      ]
    : [];
}
