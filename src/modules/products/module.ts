import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Produto = () => import("./Produto.vue");
const Categoria = () => import("./registers/Categoria.vue");
const Fabricante = () => import("./registers/Fabricante.vue");
const Variation = () => import("./registers/Variation.vue");
const TabelaPreco = () => import("./priceTables/TabelaPreco.vue");
const Etiqueta = () => import("./labels/Etiqueta.vue");

const registers = [
  {
    path: "/produtos",
    name: "Produto",
    component: Produto,
    title: "Produtos",
    icon: "ri-box-3-line",
    permission: "estoque.produto",
    description: "O que a empresa vende, compra e estoca",
    searchText: "alterar preços reajustar reajuste aumentar aumento percentual",
  },
  {
    path: "/categorias",
    name: "Categoria",
    component: Categoria,
    title: "Categorias",
    icon: "ri-folders-line",
    permission: "estoque.categoria",
    description: "Como os produtos são separados",
  },
  {
    path: "/fabricantes",
    name: "Fabricante",
    component: Fabricante,
    title: "Fabricantes",
    icon: "ri-building-4-line",
    permission: "estoque.fabricante",
    description: "Quem faz os produtos",
  },
  {
    path: "/variacoes",
    name: "Variation",
    component: Variation,
    title: "Variações",
    icon: "ri-shapes-line",
    permission: "estoque.variacao",
    description: "Cor, tamanho e outros atributos",
  },
  {
    path: "/tabelas-preco",
    name: "TabelaPreco",
    component: TabelaPreco,
    title: "Tabelas de preço",
    icon: "ri-price-tag-3-line",
    permission: "estoque.tabela_preco",
    description: "Preços por cliente, grupo ou canal",
  },
];

export default defineModule({
  key: "products",
  routes: [
    ...registers.map(({ path, name, component, title, icon, permission }) => ({
      path,
      name,
      component,
      meta: { title, iconClass: icon, permission: `${permission}.consulta` },
    })),
    {
      path: "/etiquetas",
      name: "Etiqueta",
      component: Etiqueta,
      meta: { title: "Etiquetas", iconClass: "ri-price-tag-2-line", permission: "cadastros.etiqueta.consulta" },
    },
  ],
  menu: {
    products: () => ({
      ...menuGroups.products,
      items: registers.map(({ path, description, searchText }) => ({ route: path, description, searchText })),
    }),
  },
  screens: {
    Produto,
    "estoque/produto_servico/Produto": Produto,
    Categoria,
    Fabricante,
    Variation,
    TabelaPreco,
    Etiqueta,
    CalculadoraDePrecos: () => import("./shared/ProdutoCalculadoraDePrecos.vue"),
    SelectVariationDialog: () => import("./shared/SelectVariationDialog.vue"),
  },
});
