/*
 * Declares the permission resource for benefit agreements, with the Portuguese labels that
 * describe it.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: {
    "vendas.convenio": {
      name: "Convênios de benefício",
      description: "Titulares, serviços e profissionais de cada convênio",
    },
  },
};
export default module;
