import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Estoque",
  resources: {
    "estoque.lote": { name: "Lotes e validades", further: { vencimento: "Dar baixa em vencidos" } },
    "estoque.serie": { name: "Números de série" },
  },
};
export default module;
