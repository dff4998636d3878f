/*
 * Declares the pages of the products module, each with its path, texts and required right, and a
 * few screens that are found by key instead of by path. Components sit behind functions that call
 * import(), so their code is requested when such a function runs, not when this definition is
 * read.
 */
import { defineModule, screen } from "@/core/module";

/**
 * Kept in a constant because the page and a key under screens share this loader.
 */
const Produto = () => import("./Produto.vue");

export default defineModule({
  key: "products",
  pages: [
    screen("Produto", {
      path: "/produtos",
      title: "Produtos",
      icon: "ri-box-3-line",
      right: "estoque.produto",
      description: "O que a empresa vende, compra e estoca",
      searchText:
        "alterar preços reajustar reajuste aumentar aumento percentual importar planilha estoque inicial mercadorias",
      group: "products",
      load: Produto,
    }),
    screen("Categoria", {
      path: "/categorias",
      title: "Categorias",
      icon: "ri-folders-line",
      right: "estoque.categoria",
      description: "Como os produtos são separados",
      searchText: "departamento seção grupo de produtos",
      group: "products",
      // The path stays a literal so that the bundler can find the component and split it off.
      load: () => import("./registers/Categoria.vue"),
    }),
    screen("Fabricante", {
      path: "/fabricantes",
      title: "Fabricantes",
      icon: "ri-building-4-line",
      right: "estoque.fabricante",
      description: "Quem faz os produtos",
      searchText: "marca indústria",
      group: "products",
      load: () => import("./registers/Fabricante.vue"),
    }),
    screen("Variation", {
      path: "/variacoes",
      title: "Variações",
      icon: "ri-shapes-line",
      right: "estoque.variacao",
      description: "Cor, tamanho e outros atributos",
      searchText: "grade",
      group: "products",
      load: () => import("./registers/Variation.vue"),
    }),
    screen("TabelaPreco", {
      path: "/tabelas-preco",
      title: "Tabelas de preço",
      icon: "ri-price-tag-3-line",
      right: "estoque.tabela_preco",
      description: "Preços por cliente, grupo ou canal",
      searchText: "atacado varejo lista de preços",
      group: "products",
      load: () => import("./priceTables/TabelaPreco.vue"),
    }),
    screen("Etiqueta", {
      path: "/etiquetas",
      title: "Etiquetas",
      icon: "ri-price-tag-2-line",
      right: "cadastros.etiqueta",
      // This page goes without the group, description and searchText that the other pages give.
      load: () => import("./labels/Etiqueta.vue"),
    }),
  ],
  screens: {
    "estoque/produto_servico/Produto": Produto,
    // This dialog and the next have no entry under pages, so their keys are the only names this
    // module gives them; a renamed key must change wherever it is looked up.
    CalculadoraDePrecos: () => import("./shared/ProdutoCalculadoraDePrecos.vue"),
    SelectVariationDialog: () => import("./shared/SelectVariationDialog.vue"),
  },
});
