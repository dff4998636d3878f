/** Help with filling a product. What asks an outside model is not available here. */
import { ProdutoService } from "#schema/produto/service_pb.js";
import { unavailable } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { rule } from "../../core/rules.ts";
import { publicProducts } from "./publicProducts.ts";

rule(ProdutoService.method.leFotoIa, () => {
  throw unavailable("A leitura de fotos com IA");
});
rule(ProdutoService.method.sugereFiscalIa, () => {
  throw unavailable("A sugestão de dados fiscais com IA");
});
rule(ProdutoService.method.generateSeoMeta, () => {
  throw unavailable("A escrita de textos com IA");
});

/** Stands in for the public databases of products. */
rule(ProdutoService.method.consultaDadosPublicos, ({ codigoBarra = "", nome = "" }) => {
  const words = fold(nome).split(/\s+/).filter(Boolean);
  const produtos = publicProducts.filter((product) =>
    codigoBarra ? product.codigoBarra === codigoBarra.trim() : words.length > 0 && words.every((word) => fold(`${product.nome} ${product.marca}`).includes(word)),
  );
  return { produtos: produtos.slice(0, 20) };
});
