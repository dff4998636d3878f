/** What of a sale belongs on its notes of services, and not on the note of its goods. */
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { addCents, lineTotal, proportion, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isLent } from "../../../../src/modules/orders/shared/lent.ts";
import { lineNamed } from "../../../../src/modules/orders/shared/lineKeys.ts";
import { serviceNotesOn } from "../../../../src/modules/orders/shared/notes.ts";
import { chargedOf, surchargeOn } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { bearerOf, itemsFor } from "./bearing.ts";

/** Whether the product is legally a service, such as software: with a service code and without NCM. It belongs on the note of services. */
export function isServiceProduct(context: Context, { produtoId = "", ncm }: PedidoProdutoJson): boolean {
  const product = ncm || !produtoId ? undefined : context.records(ProdutoSchema).find(produtoId);
  return Boolean(product?.servicoNfse?.codigoServicoCodigo) && !product?.ncm;
}

/** Whether the item was sold; lent and rented ones stay the company's own, and are not taxed. */
export const isSold = (context: Context, line: PedidoProdutoJson): boolean =>
  !isLent(line) && Number(line.quantidade) > 0 && !isServiceProduct(context, line);

const sent = new Set<string | undefined>(["SITUACAO_PROCESSANDO", "SITUACAO_AUTORIZADA"]);

/** What the sale's sent notes of services ask for, by line. */
function notedServices(context: Context, order: PedidoJson): Map<string, Cents> {
  const found = serviceNotesOn(order).flatMap(({ id }) => context.records(NfseSchema).find(id) ?? []);
  const items = found.filter(({ situacao }) => sent.has(situacao)).flatMap(({ servicos = [] }) => servicos);
  return new Map(
    items.map(({ vendaItemId, valorUnitario, quantidade, descontoIncondicional }) => [
      lineNamed(order, vendaItemId),
      lineTotal(valorUnitario, quantidade) - toCents(descontoIncondicional),
    ]),
  );
}

/** What the sent note of the sale's goods says of the surcharge on the sale as a whole. */
function notedOnGoods(context: Context, order: PedidoJson): Cents {
  const note = bearerOf(context, order);
  if (!note) return 0;
  const goods = (order.produtos ?? []).filter((line) => isSold(context, line));
  const items = goods.flatMap((line) => itemsFor(note, order, { ...line, id: lineNamed(order, line.id) }));
  const own = sum(goods.map(({ acrescimoValor }) => acrescimoValor));
  return toCents(sum(items.map(({ valorOutrasDespesas }) => valorOutrasDespesas))) - toCents(own);
}

/**
 * The part of a percentage on the whole sale, such as the service fee of a table, that belongs to its services, by line; the goods have the rest.
 * Sent notes keep what they say. Undefined where the surcharge is not shared: an amount in reais belongs to the goods, if there are any.
 */
export function surchargeOnServices(context: Context, order: PedidoJson): Map<string, Cents> | undefined {
  const { produtos = [], servicos = [], acrescimoPercentual, acrescimoFixo, acrescimoValor, contract } = order;
  const surcharge = toCents(acrescimoValor);
  if (!surcharge || !acrescimoPercentual || acrescimoFixo || contract) return undefined;
  if (!produtos.some((line) => isSold(context, line))) return undefined;
  const charged = chargedOf(order);
  const all = addCents(charged);
  const noted = notedServices(context, order);
  let left = surcharge - notedOnGoods(context, order);
  const parts = [...produtos, ...servicos].flatMap((line, index): [string, Cents][] => {
    if (index < produtos.length && !isServiceProduct(context, line)) return [];
    const known = noted.get(lineNamed(order, line.id));
    const wanted = known === undefined ? proportion(surcharge, charged[index]!, all) : known - charged[index]!;
    const part = Math.max(0, Math.min(left, wanted));
    left -= part;
    // With what came back, the customer got its part back.
    const back = toCents(order.valorDevolvido?.[lineNamed(order, line.id)]);
    return [[line.id!, Math.max(0, part - surchargeOn(order, back))]];
  });
  return new Map(parts);
}
