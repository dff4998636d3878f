/** Stock of a product: manual movements, adjustments, history, and the stock of other companies in the group. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ProdutoService } from "#schema/produto/service_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { invalid } from "../../core/errors.ts";
import { groupOfOrg } from "../../core/access/orgGroups.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { refuseKit } from "../stock/shared/kits.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { bookCounted } from "../stock/shared/openCounts.ts";

rule(ProdutoService.method.addMovimentacaoEstoque, ({ inputMovimento = [] }, context) => ({
  movimentoList: context.transaction(() =>
    inputMovimento.flatMap(
      ({ chave, tipo, quantidade = 0, motivo, pessoaId, pessoaNome, produtoId = "", ...line }, index) => {
        const path = `inputMovimento[${index}]`;
        if (tipo !== "ENTRADA" && tipo !== "SAIDA")
          throw invalid("Diga se o produto entra ou sai do estoque.", `${path}.tipo`);
        if (!(quantidade > 0)) throw invalid("A quantidade deve ser maior que zero.", `${path}.quantidade`);
        const document = {
          origem: "MANUAL" as const,
          origemId: chave || newId(),
          referencia: "Movimento manual",
          motivo,
          pessoaId,
          pessoaNome,
        };
        if (tipo === "ENTRADA")
          refuseKit(context.records(ProdutoSchema).find(line.variationProductId || produtoId), `${path}.produtoId`);
        return moveStock(context, document, [
          { ...line, lineId: "1", produtoId, quantidade: tipo === "SAIDA" ? -quantidade : quantidade },
        ]);
      },
    ),
  ),
}));

rule(ProdutoService.method.ajustarEstoque, (request, context) => {
  const { estoqueId, pessoaId, pessoaNome, origemId, origemNumero, motivo, ajusteEstoque = [] } = request;
  const lines = ajusteEstoque.filter(({ quantidade }) => quantidade);
  if (!lines.length) throw invalid("Informe a quantidade de pelo menos um produto.", "ajusteEstoque");
  const document = {
    origem: "AJUSTE" as const,
    origemId: origemId || newId(),
    origemNumero,
    referencia: "Ajuste de estoque",
    motivo,
    pessoaId,
    pessoaNome,
  };
  const posted = bookCounted(
    context,
    document,
    "cadastro do produto",
    lines.map(({ produtoId = "", variationProductId, quantidade = 0 }, index) => ({
      lineId: `${variationProductId || produtoId} ${index}`,
      produtoId,
      variationProductId,
      quantidade,
      estoqueId,
    })),
  );
  return { status: posted.length === 1 ? "1 produto ajustado." : `${posted.length} produtos ajustados.` };
});

/** Up to this number, separate queries are faster than one for all. */
const MOST_APART = 50;

rule(
  ProdutoService.method.getMovimentacaoEstoque,
  ({ filter = {}, produtoId = "", produtoIds = [], tipoMovimento, origem }, context) => {
    const asked = produtoIds.length ? produtoIds : [produtoId].filter(Boolean);
    if (!asked.length) throw invalid("A chamada não diz de qual produto são os movimentos.", "produtoId");
    // Variations that were taken out still count in the stock of their product.
    const family = context.records(ProdutoSchema).list({ match: { "variation.parentId": asked } });
    const ids = [...new Set([...asked, ...family.flatMap(({ id }) => id || [])])];
    const conditions: FilterConditionJson[] = [
      ...(tipoMovimento ? [{ fieldName: "tipo", value: tipoMovimento }] : []),
      ...(origem ? [{ fieldName: "origem", value: origem }] : []),
      ...(filter.conditions ?? []),
    ];
    const orderBy = filter.orderBy?.length ? filter.orderBy : [{ fieldName: "createdAt", direction: "DESC" } as const];
    const [limit, page] = [filter.limit || 50, filter.page || 1];
    const movements = context.records(MovimentoEstoqueSchema);
    if (ids.length === 1 || ids.length > MOST_APART || filter.orderBy?.length) {
      return { movimentoList: movements.list({ ...filter, match: { produtoId: ids }, limit, conditions, orderBy }) };
    }
    // Query the latest movement of each product, which the index finds at once.
    const latest = ids.flatMap((id) =>
      movements.list({ ...filter, match: { produtoId: id }, limit: limit * page, page: 1, conditions, orderBy }),
    );
    latest.sort((a, b) => Date.parse(b.createdAt!) - Date.parse(a.createdAt!));
    return { movimentoList: latest.slice(limit * (page - 1), limit * page) };
  },
);

rule(ProdutoService.method.getEstoqueGrupo, ({ id = "" }, context) => {
  const { codigoBarra } = context.records(ProdutoSchema).get(id);
  const group = groupOfOrg(context.store, context.orgId);
  if (!group?.sync?.some(({ collection }) => collection === "ORG_GROUP_COLLECTION_PRODUTO")) return { empresas: [] };
  return {
    empresas: group.orgIds!.map((orgId) => {
      const products = context.records(ProdutoSchema, orgId);
      // Products created before the companies shared their register are matched by barcode.
      const twin = (): ProdutoJson | undefined =>
        codigoBarra
          ? products.list({ conditions: [{ fieldName: "codigoBarra", value: codigoBarra }], limit: 1 })[0]
          : undefined;
      const { estoquesList = [], quantidadeEstoqueTotal = 0 } = products.find(id) ?? twin() ?? {};
      const orgNome = companyName(context.orgs.get(orgId));
      return { orgId, orgNome, estoques: estoquesList, quantidadeTotal: quantidadeEstoqueTotal };
    }),
  };
});
