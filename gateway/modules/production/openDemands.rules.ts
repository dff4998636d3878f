/** The open sales for which something can be made here. */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ProductionOrderService } from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { rule } from "../../core/rules.ts";
import { isWaiting, madeProductId, openDemandsOf } from "./shared/demands.ts";

rule(ProductionOrderService.method.openDemands, ({ productId, saleOrderId }, context) => {
  const products = new Map(context.records(ProdutoSchema).list({ match: { composto: true, composicaoFixa: true } }).map((product) => [product.id!, product]));
  const records = context.records(PedidoSchema);
  const sales = saleOrderId ? [records.get(saleOrderId)] : records.iterate({ match: { situacao: "PENDENTE" } });
  const demands = [];
  for (const sale of sales) {
    // Most sales have nothing that is made here.
    if (!isWaiting(sale) || !sale.produtos?.some((line) => products.has(madeProductId(line)))) continue;
    for (const demand of openDemandsOf(context, sale)) {
      const product = products.get(demand.productId!);
      if (!product || (productId && product.id !== productId) || (!saleOrderId && !demand.openQuantity)) continue;
      demands.push({ ...demand, productName: product.nome, productCode: product.codigoProduto, unit: product.un, availableStock: product.quantidadeEstoqueTotal ?? 0 });
    }
  }
  return { demands };
});
