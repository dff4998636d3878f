/** What can be done with products from the menu of their screen. */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";

export interface MenuEntry {
  cmd: string;
  text: string;
  icon?: string;
  header?: boolean;
  disabled?: boolean;
}

export interface MenuState {
  /** The product that an entry for one product is about: the open one, or the only one selected. */
  product?: ProdutoJson;
  /** Several are selected in the list. */
  isSelection: boolean;
  podeProduzir: boolean;
  usaBalanca: boolean;
  hasPermission: (key: string) => boolean;
  /** Whether there are marketplaces to publish on. */
  podePublicar: boolean;
}

const headerOf = (text: string): MenuEntry => ({
  cmd: `_header_${text.toLowerCase().replace(/[^a-z0-9]+/g, "_")}`,
  text,
  header: true,
});

/** Groups with a heading each; one without entries does not show. */
export function menuDoProduto({
  product,
  isSelection: disabled,
  podeProduzir,
  usaBalanca,
  hasPermission,
  podePublicar,
}: MenuState): MenuEntry[] {
  const mayMove = hasPermission("estoque.produto.movimentoestoque") && Boolean(product?.id);
  const mayExport = hasPermission("estoque.produto.exportacao");
  const groups: [string, (MenuEntry & { shown: boolean })[]][] = [
    [
      "Movimentações",
      [
        { cmd: "produzir", text: "Produzir", icon: "hammer", shown: podeProduzir },
        { cmd: "ajusteEstoque", text: "Ajuste de Estoque", icon: "check-double", shown: mayMove, disabled },
        { cmd: "movimentoEstoque", text: "Movimentação de Estoque", icon: "file-alt", shown: mayMove, disabled },
      ],
    ],
    [
      "Histórico",
      [
        { cmd: "historicoCompras", text: "Histórico de Compras", icon: "file-alt", shown: mayMove, disabled },
        {
          cmd: "historicoPreco",
          text: "Histórico de Preços",
          icon: "money-bill-trend-up",
          shown: Boolean(product?.historicoPreco?.length),
          disabled,
        },
      ],
    ],
    [
      "Canais de venda",
      [
        {
          cmd: "publicarMarketplace",
          text: "Publicar no Marketplace",
          icon: "store",
          shown: podePublicar && hasPermission("vendas.marketplace.cria"),
          disabled: disabled || !product?.id,
        },
      ],
    ],
    [
      "Impressão",
      [
        { cmd: "imprimirEtiquetas", text: "Imprimir Etiquetas", icon: "barcode", shown: true },
        {
          cmd: "arquivoCargaBalanca",
          text: "Arquivo carga balança",
          icon: "scale-balanced",
          shown: usaBalanca && mayExport,
        },
      ],
    ],
    [
      "Em lote",
      [
        { cmd: "alteracaoConjunta", text: "Alteração Conjunta", icon: "list-check", shown: true },
        {
          cmd: "fiscalIa",
          text: "Dados fiscais com IA",
          icon: "wand-magic-sparkles",
          shown: hasPermission("estoque.produto.ai.fiscal"),
        },
        {
          cmd: "importacaoProduto",
          text: "Importação de Produtos",
          icon: "upload",
          shown: hasPermission("estoque.produto.importacao"),
        },
        { cmd: "exportar", text: "Exportar Produtos", icon: "download", shown: mayExport },
      ],
    ],
  ];
  return groups.flatMap(([title, entries]) => {
    const shown = entries.filter((entry) => entry.shown).map(({ shown: _shown, ...entry }) => entry);
    return shown.length ? [headerOf(title), ...shown] : [];
  });
}
