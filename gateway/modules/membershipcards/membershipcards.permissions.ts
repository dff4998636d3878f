/*
 * Declares the permission resource for membership cards within the sales module, without action
 * labels of its own.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: {
    "vendas.carteirinha": {
      name: "Carteirinhas",
      description: "Cartões de titulares de convênio, com foto e validade",
    },
  },
};
export default module;
