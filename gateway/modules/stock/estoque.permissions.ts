import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Estoque",
  resources: {
    "estoque.produto": {
      name: "Produtos",
      description: "O que a empresa vende, compra e estoca",
      further: {
        movimentoestoque: "Ver e ajustar o estoque",
        importacao: "Importar de arquivo",
        exportacao: "Exportar para arquivo",
        "ai.fiscal": "Sugerir dados fiscais com IA",
      },
    },
    "estoque.categoria": { name: "Categorias de produtos" },
    "estoque.fabricante": { name: "Fabricantes" },
    "estoque.variacao": { name: "Variações", description: "Atributos em que os produtos variam, como cor e tamanho" },
    "estoque.tabela_preco": { name: "Tabelas de preço" },
    "estoque.local": { name: "Locais de estoque" },
    "estoque.movimento": {
      name: "Entradas e saídas",
      description: "O que entra de um fornecedor ou sai para alguém sem nota nem venda",
      further: { finaliza: "Finalizar", cancela: "Cancelar" },
    },
  },
};
export default module;
