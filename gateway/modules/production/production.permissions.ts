/*
 * Declares the permission resources for production orders and production costs as plain data; only
 * orders carry a further entry, covering reported output and immediate production.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Produção",
  resources: {
    "producao.ordem": {
      name: "Ordens de produção",
      further: { apontamento: "Apontar o que foi produzido e produzir na hora" },
    },
    "producao.custo": {
      name: "Custos de produção",
      description: "Energia, rótulos e outros custos que as ordens levam",
    },
  },
};
export default module;
