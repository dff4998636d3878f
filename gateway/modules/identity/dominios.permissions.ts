import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Sistema",
  resources: {
    "sistema.dominio": {
      name: "Domínios",
      description: "Endereços próprios da empresa para a loja, os portais e o sistema",
    },
  },
};
export default module;
