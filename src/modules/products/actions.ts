/** What can be done with products from the menus of their screen. Other areas add theirs in their `module.ts`. */
import type { AlteracoesConjuntasRequestJson } from "#schema/produto/service_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Command } from "@/core/commands";
import type { ListParams } from "@/core/services/BaseService";
import { useConfigStore } from "@/core/stores/config";
import type { LabelRow } from "./labels/rows";
import type { ProductSubject } from "./shared/ProductSubject";

/** What the screen itself does for the windows. */
interface ProductActions {
  labels: (products: readonly ProdutoJson[]) => Promise<LabelRow[] | undefined>;
  alteraProdutos: (changes: AlteracoesConjuntasRequestJson) => void;
  alteraPrecos: (products: ProdutoJson[]) => void;
  filter: () => ListParams;
}

export const productActions = (screen: ProductActions): Command<ProductSubject>[] => [
  {
    cmd: "historicoPreco",
    text: "Histórico de Preços",
    icon: "money-bill-trend-up",
    group: "Histórico",
    order: 20,
    when: ({ product }) => product?.historicoPreco?.length,
    isOff: ({ isSelection }) => isSelection,
    component: () => import("./dialogs/HistoricoPreco.vue"),
    props: async ({ whole }) => ({ product: await whole() }),
  },
  {
    cmd: "imprimirEtiquetas",
    text: "Imprimir Etiquetas",
    icon: "barcode",
    group: "Impressão",
    component: () => import("./labels/ImpressaoEtiquetas.vue"),
    props: async ({ produtos }) => {
      const rows = await screen.labels(produtos);
      return rows && { rows };
    },
  },
  {
    cmd: "arquivoCargaBalanca",
    text: "Arquivo carga balança",
    icon: "scale-balanced",
    group: "Impressão",
    when: ({ may }) => useConfigStore().config.vendas?.usaBalanca && may("estoque.produto.exportacao"),
    component: () => import("./dialogs/ProdutoBalancaArquivoTxtCarga.vue"),
    props: ({ service }) => ({ service }),
  },
  {
    cmd: "alteracaoConjunta",
    text: "Alteração Conjunta",
    icon: "list-check",
    group: "Em lote",
    order: 10,
    component: () => import("./dialogs/ProdutoAlteracaoConjunta.vue"),
    props: ({ produtos }) => ({
      produtos,
      onAlteraProdutos: screen.alteraProdutos,
      onAlteraPrecos: screen.alteraPrecos,
    }),
  },
  {
    cmd: "alteracaoPreco",
    text: "Alterar preços por percentual",
    icon: "ri-percent-line",
    group: "Em lote",
    order: 20,
    when: ({ inDetail, may }) => !inDetail && may("estoque.produto.altera"),
    component: () => import("./dialogs/AlteracaoPreco.vue"),
    props: ({ service, produtos }) => ({ service, produtos }),
  },
  {
    cmd: "importacaoProduto",
    text: "Importação de Produtos",
    icon: "upload",
    group: "Em lote",
    order: 40,
    when: ({ may }) => may("estoque.produto.importacao"),
    component: () => import("./dialogs/ProdutoImportacao.vue"),
    props: ({ service }) => ({ service }),
  },
  {
    cmd: "exportar",
    text: "Exportar Produtos",
    icon: "download",
    group: "Em lote",
    order: 50,
    when: ({ may }) => may("estoque.produto.exportacao"),
    component: () => import("./dialogs/ProdutoExportacao.vue"),
    props: ({ service }) => ({ service, filter: screen.filter() }),
  },
];

/** The headings of the menu; those of other areas follow. */
export const productGroups = ["Movimentações", "Histórico", "Canais de venda", "Impressão", "Em lote"];
