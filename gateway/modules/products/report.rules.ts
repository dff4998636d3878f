/*
 * Answers a product report by listing the products of the request and passing them, with the
 * filter used, to the shared report code.
 */
import { ProdutoService } from "#schema/produto/service_pb.js";
import { rule } from "../../core/rules.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { listProducts } from "./products.rules.ts";

rule(ProdutoService.method.report, async ({ tipoRelatorio, listProdutoRequest = {} }, context) => {
  // Comes after the spread, so that the paging sent with the request does not apply to the report.
  const filter = { ...listProdutoRequest.filter, limit: 0, page: 0, skip: 0 };
  const data = listProducts(context, { ...listProdutoRequest, filter });
  return { response: await reportAnswer(context, { modulo: "produto_relatorios", name: tipoRelatorio, filter, data }) };
});
