import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Sistema",
  resources: {
    "sistema.integracao": {
      name: "Integrações",
      description: "Contas da empresa em provedores de fora; escolher uma delas não pede permissão",
    },
  },
};
export default module;
