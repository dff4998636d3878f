/**
 * A price that falls far and comes back within days may have been for a friend at an honest colleague's till: no sale shows a
 * discount. So the word of the week says who has lowered it, and how much less was paid meanwhile.
 */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { lineTotal } from "../../../src/core/money/money.ts";
import { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";

const lowered = defineEvent({
  key: "produtos.preco.baixou_e_voltou",
  name: "Preços que caíram muito e voltaram",
  description: "Quem baixou em um terço ou mais um preço que voltou em poucos dias, e quanto a menos foi pago por isso",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

/** Offers are smaller, or last longer. */
const [FAR, DAYS] = [2 / 3, 7];

const priceOf = (product: ProdutoJson): number => product.valorUnitario ?? 0;

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== ProdutoSchema.typeName || !author.id || !before) return;
  const { nome, ...product } = (store.get(typeName, org, id)?.data ?? {}) as ProdutoJson;
  const low = priceOf(before as ProdutoJson);
  if (priceOf(product) * FAR < low) return;
  const [, ...earlier] = store.versions(typeName, org, id);
  const dearer = earlier.findIndex(({ data }) => priceOf(data as ProdutoJson) > low);
  const [fall, former] = [earlier[dearer - 1], earlier[dearer]];
  if (!fall || !former || Date.now() - Date.parse(fall.at) > DAYS * 86_400_000) return;
  const usual = Math.min(priceOf(product), priceOf(former.data as ProdutoJson));
  const by = new Context(store).users.find(fall.userId);
  if (!by || usual * FAR < low) return;
  const context = new Context(store, { orgId: org, user: by });
  const sold = context.records(MovimentoEstoqueSchema).sum("quantidade", {
    match: { produtoId: id, tipo: "SAIDA", origem: "VENDA", estornadoPorId: undefined },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: fall.at }],
  });
  tellOfDay(context, lowered, "a menos por preços que caíram muito e voltaram", {
    what: `${nome}: ${formataDinheiro(low)} em vez de ${formataDinheiro(usual)}`,
    amount: lineTotal(usual - low, sold),
    actionUrl: `/produtos?id=${id}`,
    callsNobody: true,
  });
});
