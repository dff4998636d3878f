/** Products, categories, makers and groups, whose names are copied to what is made, bought and sold with them. */
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { BillingPlanSchema } from "#schema/billingplan/billingplan_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { CustodiaSchema } from "#schema/custodia/custodia_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import { FavoriteSchema } from "#schema/favorite/favorite_pb.js";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import { ListingSchema } from "#schema/marketplace/marketplace_pb.js";
import { RepurchaseSchema } from "#schema/pedido/repurchase_pb.js";
import { ProductionOrderSchema } from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ReviewSchema } from "#schema/review/review_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { VariationSchema } from "#schema/variation/variation_pb.js";
import { bearsName, emptiedWith } from "../../core/names.ts";

/**
 * Both conditions are negated, so they leave the orders that are neither finished nor cancelled.
 * Closed orders keep the product names they were made with.
 */
const underWay = ["PRODUCTION_ORDER_STATUS_FINISHED", "PRODUCTION_ORDER_STATUS_CANCELLED"].map((value) => ({
  fieldName: "status",
  value,
  not: true,
}));

// A composition may contain products as well as services, and both can have one, which makes four
// links. The name stands beside the id in the same entry, as in the gift basket of the sample.
for (const part of [ProdutoSchema, ServicoSchema])
  for (const by of [ProdutoSchema, ServicoSchema])
    bearsName({ of: part, by, at: "composicao[*].itemId", name: "nome" });
// Here too itemId can point to a product or a service, so each target is linked to both. The name
// field is spelled differently in the two records: itemName and itemNome.
for (const item of [ProdutoSchema, ServicoSchema])
  for (const [by, at, name] of [
    [RepurchaseSchema, "itemId", "itemName"],
    [DescontoSchema, "itens[*].itemId", "itemNome"],
  ] as const)
    bearsName({ of: item, by, at, name });
// These three use the same English field names. The links after them are written out one by one
// because their fields differ.
for (const by of [BatchSchema, SerialSchema, FavoriteSchema])
  bearsName({ of: ProdutoSchema, by, at: "productId", name: "productName" });
bearsName({ of: ProdutoSchema, by: ListingSchema, at: "produtoId", name: "produtoNome" });
bearsName({ of: ProdutoSchema, by: CustodiaSchema, at: "produtoId", name: "produtoNome" });
bearsName({ of: ProdutoSchema, by: ReviewSchema, at: "targetId", name: "targetName" });
// Path and name belong together: templateName lies next to templateId inside variation, not at the
// top of the product.
bearsName({ of: VariationSchema, by: ProdutoSchema, at: "variation.templateId", name: "templateName" });
bearsName({ of: ProdutoSchema, by: TabelaPrecoSchema, at: "itens[*].produtoId", name: "produtoNome" });
// An order names products in three places: what it makes, its inputs, and the parents of its
// inputs. Each place needs a link of its own, all limited to orders under way.
bearsName({ of: ProdutoSchema, by: ProductionOrderSchema, at: "productId", name: "productName", only: underWay });
bearsName({
  of: ProdutoSchema,
  by: ProductionOrderSchema,
  at: "inputs[*].productId",
  name: "productName",
  only: underWay,
});
// An input carries a second pair of id and name for the parent product, which must follow a
// renaming independently of the input's own name.
bearsName({
  of: ProdutoSchema,
  by: ProductionOrderSchema,
  at: "inputs[*].parentProductId",
  name: "parentProductName",
  only: underWay,
});

bearsName({ of: CategoriaSchema, by: ProdutoSchema, at: "categoriaId", name: "categoriaNome" });
bearsName({ of: CategoriaSchema, by: ServicoSchema, at: "categoriaId", name: "categoriaNome" });
// A category holds only the id of its parent and no copy of the name, so no name field is given.
emptiedWith({ of: CategoriaSchema, by: CategoriaSchema, at: "parentId" });
bearsName({ of: CategoriaSchema, by: DescontoSchema, at: "itens[*].categoriaId", name: "categoriaNome" });
// Only this link sets empties. The one for price tables below does without it: settleTable refuses
// an entry that has neither a product nor a maker.
bearsName({ of: FabricanteSchema, by: ProdutoSchema, at: "fabricanteId", name: "fabricanteNome", empties: true });
bearsName({ of: FabricanteSchema, by: TabelaPrecoSchema, at: "itens[*].fabricanteId", name: "fabricanteNome" });
bearsName({ of: GrupoPessoaSchema, by: TabelaPrecoSchema, at: "grupos[*].grupoId", name: "grupoNome" });
for (const by of [BillingPlanSchema, DescontoSchema])
  bearsName({ of: GrupoPessoaSchema, by, at: "grupoId", name: "grupoNome" });

// Products and categories use the same pair of fields for their taxation, so one loop serves both.
for (const by of [ProdutoSchema, CategoriaSchema])
  bearsName({ of: TributacaoSchema, by, at: "tributacaoId", name: "tributacaoNome" });
// A category refers to a second taxation, with its own id and name. Without this link, only the
// first name would follow a change.
bearsName({ of: TributacaoSchema, by: CategoriaSchema, at: "tributacaoRevendaId", name: "tributacaoRevendaNome" });
bearsName({ of: ImpressoraSchema, by: CategoriaSchema, at: "impressoraId", name: "impressoraNome" });
// A service keeps id and name nested under tributacao, unlike products and categories, which have
// them at the top.
bearsName({ of: TributacaoSchema, by: ServicoSchema, at: "tributacao.tributacaoId", name: "tributacaoNome" });
