/** Keeps products, price tables and recipes in use from being deleted. */
import { BillingPlanSchema } from "#schema/billingplan/billingplan_pb.js";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProductionOrderSchema } from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { TanqueSchema } from "#schema/tanque/tanque_pb.js";
import { VariationSchema } from "#schema/variation/variation_pb.js";
import { livesOn } from "../../core/uses.ts";

// The kitchen would hear of none of their orders, in the middle of the evening.
livesOn({ of: ImpressoraSchema, by: ProdutoSchema, at: "impressoraId", words: ["o produto", "produtos"] });
livesOn({ of: ImpressoraSchema, by: CategoriaSchema, at: "impressoraId", words: ["a categoria", "categorias"] });
livesOn({ of: CategoriaSchema, by: ProdutoSchema, at: "categoriaId", words: ["o produto", "produtos"] });
livesOn({ of: CategoriaSchema, by: ServicoSchema, at: "categoriaId", words: ["o serviço", "serviços"] });
livesOn({ of: CategoriaSchema, by: DescontoSchema, at: "itens[*].categoriaId", words: ["o desconto", "descontos"] });

// Without their pictures they would stand in the store and in ads as empty frames. Who copies one that has lost its picture may do so.
const pictures = { of: FileSchema, only: [] };
for (const at of ["media[*].fileId", "ecommerce.media[*].fileId"])
  livesOn({ ...pictures, by: ProdutoSchema, at, words: ["o produto", "produtos"] });
livesOn({ ...pictures, by: ServicoSchema, at: "ecommerce.media[*].fileId", words: ["o serviço", "serviços"] });

livesOn({
  of: GrupoPessoaSchema,
  by: TabelaPrecoSchema,
  at: "grupos[*].grupoId",
  words: ["a tabela", "tabelas de preço"],
});
livesOn({ of: GrupoPessoaSchema, by: BillingPlanSchema, at: "grupoId", words: ["o plano", "planos de cobrança"] });
livesOn({ of: GrupoPessoaSchema, by: DescontoSchema, at: "grupoId", words: ["o desconto", "descontos"] });

livesOn({
  of: FabricanteSchema,
  by: TabelaPrecoSchema,
  at: "itens[*].fabricanteId",
  words: ["a tabela", "tabelas de preço"],
});

const sales = ["a venda nº", "vendas em aberto"] as const;
// Ignore carts, which stay open for ever and drop deleted products by themselves.
const open = [
  { fieldName: "situacao", value: "PENDENTE" },
  { fieldName: "tipo", value: "cart", not: true },
];
livesOn({
  of: TabelaPrecoSchema,
  by: PedidoSchema,
  at: "tabelaPreco",
  words: sales,
  only: open,
});
livesOn({
  of: TabelaPrecoSchema,
  by: PaymentMethodSchema,
  at: "tabelaPreco",
  words: ["a forma", "formas de pagamento"],
});
livesOn({ of: TabelaPrecoSchema, by: DescontoSchema, at: "tabelasPreco", words: ["o desconto", "descontos"] });

for (const [of, by] of [
  [ProdutoSchema, ProdutoSchema],
  [ProdutoSchema, ServicoSchema],
  [ServicoSchema, ServicoSchema],
] as const)
  livesOn({ of, by, at: "composicao[*].itemId", words: ["a composição de", "composições"] });
livesOn({ of: VariationSchema, by: ProdutoSchema, at: "variation.templateId", words: ["o produto", "produtos"] });
livesOn({ of: ProdutoSchema, by: TanqueSchema, at: "produtoId", words: ["o tanque", "tanques"] });
livesOn({ of: ProdutoSchema, by: BicoSchema, at: "produtoId", words: ["o bico", "bicos"] });

// Documents to be invoiced need the products' taxes. Of the quotes only valid ones count, since many stay open for ever.
const toInvoice = [...open, { fieldName: "tipo", value: "orc", not: true }];
const offered = [...open, { fieldName: "tipo", value: "orc" }];
const holds = ({ validade = "" }: PedidoJson) => validade >= new Date().toISOString();
const quotes = ["o orçamento nº", "orçamentos em aberto"] as const;
for (const [of, at] of [
  [ProdutoSchema, "produtos[*].produtoId"],
  [ProdutoSchema, "produtos[*].variationProductId"],
  [ServicoSchema, "servicos[*].servicoId"],
] as const) {
  livesOn({ of, by: PedidoSchema, at, words: sales, only: toInvoice });
  livesOn({ of, by: PedidoSchema, at, words: quotes, only: offered, where: holds });
}

// Goods that are expected in stock need their product.
const among = (...states: string[]) => [
  { fieldName: "status", operator: "IN" as const, value: states.map((state) => `'${state}'`).join() },
];
const production = ["a ordem de produção nº", "ordens de produção em aberto"] as const;
livesOn({
  of: ProdutoSchema,
  by: ProductionOrderSchema,
  at: "productId",
  words: production,
  only: among("PENDING", "IN_PROGRESS"),
  remedy: "Conclua ou cancele",
});
for (const at of ["items[*].productId", "items[*].variationProductId"])
  livesOn({
    of: ProdutoSchema,
    by: PurchaseOrderSchema,
    at,
    words: ["o pedido de compra nº", "pedidos de compra em aberto"],
    only: among("PURCHASE_ORDER_STATUS_ISSUED", "PURCHASE_ORDER_STATUS_CONFIRMED", "PURCHASE_ORDER_STATUS_PARTIAL"),
    remedy: "Receba ou cancele",
  });
