/*
 * Declares two resources for the permission register; the notes have two further actions, issuing
 * with replacing and cancelling, the service codes none.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Fiscal",
  resources: {
    "fiscal.nfse": {
      name: "NFS-e",
      description: "Notas de serviços",
      further: { emite: "Emitir e substituir", cancela: "Cancelar" },
    },
    "fiscal.nfse_servico": {
      name: "Códigos de serviço da NFS-e",
      description: "Códigos de serviço e indicadores de operação",
    },
  },
};
export default module;
