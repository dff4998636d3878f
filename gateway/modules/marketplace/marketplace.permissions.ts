/*
 * Declares the rights over marketplace ads, one per action, shown under the sales group; the keys
 * are what user groups store.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: {
    "vendas.marketplace": {
      name: "Marketplaces",
      description: "Anúncios dos produtos em outros canais",
      actions: { consulta: "Consultar", cria: "Publicar", altera: "Alterar", exclui: "Excluir" },
    },
  },
};
export default module;
