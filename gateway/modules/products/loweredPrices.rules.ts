/**
 * A price that falls far and comes back within days may have been for a friend at an honest colleague's till: no sale shows a
 * discount. So the word of the week says who has lowered it, and how much less was paid meanwhile.
 */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { lineTotal } from "../../../src/core/money/money.ts";
import { companiesWith } from "../../core/access/orgGroups.ts";
import { asUser } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import type { Store } from "../../core/store.ts";

const lowered = defineEvent({
  key: "produtos.preco.baixou_e_voltou",
  name: "Preços que caíram muito e voltaram",
  description:
    "Quem baixou muito, ou para um só cliente, um preço que voltou em poucos dias, e quanto a menos foi pago por isso",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

/** Offers are smaller, or last longer. */
const [FAR, DAYS] = [2 / 3, 7];
/** Less counts as well where it came back within two hours, and one customer alone has bought meanwhile: no offer is so short. */
const [LESS, SHORT] = [0.9, 2 * 3_600_000];

const priceOf = (product: ProdutoJson): number => product.valorUnitario ?? 0;

/** What a company has sold for less, if the price has just come back there. */
function tellBack(store: Store, orgId: string, id: string, low: number): void {
  const [now, ...earlier] = store.versions(ProdutoSchema.typeName, orgId, id);
  const { nome, ...product } = (now?.data ?? {}) as ProdutoJson;
  if (priceOf(product) * LESS < low) return;
  const dearer = earlier.findIndex(({ data }) => priceOf(data as ProdutoJson) > low);
  const [fall, former] = [earlier[dearer - 1], earlier[dearer]];
  if (!fall || !former || Date.now() - Date.parse(fall.at) > DAYS * 86_400_000) return;
  const usual = Math.min(priceOf(product), priceOf(former.data as ProdutoJson));
  const context = asUser(store, orgId, fall.userId);
  if (!context || usual * LESS < low) return;
  const sales = [
    ...context.records(MovimentoEstoqueSchema).parts(["origemId", "quantidade"], {
      match: { produtoId: id, tipo: "SAIDA", origem: "VENDA", estornadoPorId: undefined },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: fall.at }],
    }),
  ];
  const isForOne =
    Date.now() - Date.parse(fall.at) < SHORT && new Set(sales.map(({ origemId }) => origemId)).size === 1;
  if (usual * FAR < low && !isForOne) return;
  const sold = sales.reduce((total, { quantidade = 0 }) => total + quantidade, 0);
  tellOfDay(context, lowered, "a menos por preços que caíram muito e voltaram", {
    what: `${nome}: ${formataDinheiro(low)} em vez de ${formataDinheiro(usual)}`,
    amount: lineTotal(usual - low, sold),
    actionUrl: `/produtos?id=${id}`,
    callsNobody: true,
  });
}

followRecords((store, desc, { org, id, author, before }) => {
  if (desc.typeName !== ProdutoSchema.typeName || !author.id || !before) return;
  const low = priceOf(before as ProdutoJson);
  if (priceOf(store.get(desc.typeName, org, id)?.data ?? {}) * LESS < low) return;
  // Companies that share their products sell at the same price, also for a friend of whoever has set it elsewhere.
  for (const orgId of companiesWith(store, desc, org)) tellBack(store, orgId, id, low);
});
