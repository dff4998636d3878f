/*
 * Registers the stock screens with the application: their routes, their menu entries and the names
 * under which other code opens them. A menu entry points to its screen by path, so its route must
 * match the path of a route above it. The lazy loaders at the top are shared between the routes
 * and the screens list, and a component's code is fetched only when its loader is called. Titles
 * and icons stand with the routes, while descriptions and search words stand with the menu.
 */
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

/**
 * These are functions, not components: a plain import at the top would load the screens together
 * with this module.
 */
const Estoque = () => import("./Estoque.vue");
const Entradas = () => import("./Entradas.vue");
const Saidas = () => import("./Saidas.vue");
/**
 * One letter sets this apart from AjusteEstoque, a different component that is registered further
 * down under screens.
 */
const AjustesEstoque = () => import("./AjustesEstoque.vue");
const CorrecaoMovimento = () => import("./CorrecaoMovimento.vue");
const Inventario = () => import("./Inventario.vue");
const SugestaoCompras = () => import("./SugestaoCompras.vue");
const BatchControl = () => import("./BatchControl.vue");

/**
 * A new page needs a route and, to be found in the menu, an entry with the same path. The
 * permission is written out in both places, so a change to one has to be made in the other as
 * well.
 */
export default defineModule({
  key: "stock",
  routes: [
    {
      path: "/entradas",
      name: "EntradaEstoque",
      component: Entradas,
      meta: { title: "Entradas de estoque", iconClass: "ri-login-box-line", permission: "estoque.movimento.consulta" },
    },
    {
      path: "/saidas",
      name: "SaidaEstoque",
      component: Saidas,
      meta: { title: "Saídas de estoque", iconClass: "ri-logout-box-r-line", permission: "estoque.movimento.consulta" },
    },
    {
      path: "/ajustes-estoque",
      name: "AjustesEstoque",
      component: AjustesEstoque,
      meta: { title: "Ajustes de estoque", iconClass: "ri-scales-3-line", permission: "estoque.ajuste.consulta" },
    },
    {
      path: "/lotes",
      name: "BatchControl",
      component: BatchControl,
      meta: { title: "Lotes e validades", iconClass: "ri-calendar-todo-line", permission: "estoque.lote.consulta" },
    },
    {
      path: "/correcoes-estoque",
      name: "CorrecaoMovimento",
      component: CorrecaoMovimento,
      meta: {
        title: "Correções de estoque",
        iconClass: "ri-arrow-left-right-line",
        permission: "estoque.correcao.consulta",
      },
    },
    {
      path: "/inventarios",
      name: "Inventario",
      component: Inventario,
      meta: { title: "Inventários", iconClass: "ri-clipboard-line", permission: "estoque.inventario.consulta" },
    },
    {
      path: "/sugestao-compras",
      name: "SugestaoCompras",
      component: SugestaoCompras,
      meta: { title: "Sugestão de compras", iconClass: "ri-lightbulb-line", permission: "estoque.sugestao.consulta" },
    },
    {
      path: "/estoques",
      name: "Estoque",
      component: Estoque,
      meta: { title: "Locais de estoque", iconClass: "ri-home-gear-line" },
    },
  ],
  menu: {
    // The group's shared settings are spread first, so the items given here win over any the group
    // brings. The search words add terms that the description lacks, such as "perda" for goods
    // that leave without a sale.
    stock: () => ({
      ...menuGroups.stock,
      items: [
        {
          route: "/entradas",
          permission: "estoque.movimento.consulta",
          description: "Mercadorias que chegam sem nota fiscal",
          searchText: "compra recebimento bonificação",
        },
        {
          route: "/saidas",
          permission: "estoque.movimento.consulta",
          description: "Mercadorias que saem sem venda",
          searchText: "perda doação consumo uso próprio",
        },
        {
          route: "/ajustes-estoque",
          permission: "estoque.ajuste.consulta",
          description: "Contagens, também com a loja aberta",
          searchText: "contagem inventário perda quebra",
        },
        {
          route: "/lotes",
          permission: "estoque.lote.consulta",
          description: "O que vence, e quando",
          searchText: "vencimento validade vencidos",
        },
        {
          route: "/correcoes-estoque",
          permission: "estoque.correcao.consulta",
          description: "Movimentos lançados no produto ou no local errado",
          searchText: "transferência troca de produto",
        },
        {
          route: "/inventarios",
          permission: "estoque.inventario.consulta",
          description: "O que havia no fim de um dia, e quanto valia",
          searchText: "balanço valor do estoque contador",
        },
        {
          route: "/sugestao-compras",
          permission: "estoque.sugestao.consulta",
          description: "O que falta comprar, quanto e de quem",
          searchText: "reposição pedido de compra",
        },
        {
          route: "/estoques",
          permission: "estoque.local.consulta",
          description: "Onde a empresa guarda as mercadorias",
        },
      ],
    }),
  },
  screens: {
    Estoque,
    EntradaEstoque: Entradas,
    SaidaEstoque: Saidas,
    AjustesEstoque,
    CorrecaoMovimento,
    Inventario,
    BatchControl,
    // The last three have no route or menu entry here and are reached by name alone, so their
    // loaders are written in place. The names in this list are a contract: origins.ts asks for
    // EntradaEstoque, SaidaEstoque and AjustesEstoque, and batchFields.ts looks up Estoque.
    // Renaming a key breaks such links without a type error, since they are plain strings.
    SerialControl: () => import("./SerialControl.vue"),
    AjusteEstoque: () => import("./AjusteEstoque.vue"),
    MovimentoEstoque: () => import("./MovimentoEstoque.vue"),
  },
});
