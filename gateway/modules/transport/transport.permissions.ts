/*
 * Declares the permissions of the fiscal area for ladings, manifests and tax guides, each with
 * display texts and its further actions; guides can be issued but have no action for cancelling.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Fiscal",
  resources: {
    "fiscal.cte": {
      name: "CT-e",
      description: "Conhecimentos de transporte",
      further: { emite: "Emitir e corrigir", cancela: "Cancelar" },
    },
    "fiscal.mdfe": {
      name: "MDF-e",
      description: "Manifestos das viagens",
      further: { emite: "Transmitir e encerrar", cancela: "Cancelar" },
    },
    "fiscal.gnre": {
      name: "GNRE",
      description: "Guias de impostos de outros estados",
      further: { emite: "Emitir no portal" },
    },
  },
};
export default module;
