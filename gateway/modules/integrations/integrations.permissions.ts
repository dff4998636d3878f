/*
 * Declares the permission resources for integrations and for cloud drives; the drive's single
 * action, consulta, covers both looking through folders and importing files.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Sistema",
  resources: {
    "sistema.integracao": {
      name: "Integrações",
      description: "Contas da empresa em provedores de fora; escolher uma delas não pede permissão",
    },
    "sistema.drive": {
      name: "Drives na nuvem",
      description: "Ver as pastas dos drives conectados e trazer arquivos deles para a empresa",
      actions: { consulta: "Consultar e trazer arquivos" },
    },
  },
};
export default module;
