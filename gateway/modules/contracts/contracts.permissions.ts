/*
 * Declares the rights over price readjustments, with approving and cancelling batches as a right
 * of its own.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: {
    "vendas.reajuste": {
      name: "Reajustes",
      description: "Planos pelos quais os preços dos contratos sobem",
      further: { aprova: "Aprovar e cancelar lotes" },
    },
  },
};
export default module;
