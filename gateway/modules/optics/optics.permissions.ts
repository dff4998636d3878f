/*
 * Declares the optician resource with two separate rights, so that reading prescriptions can be
 * granted without the right to change them.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: {
    "vendas.otica": {
      name: "Ótica",
      description: "Receitas, laboratório e retirada de óculos e lentes de contato",
      actions: {
        consulta: "Ver receitas e o laboratório",
        altera: "Alterar receitas, conferir e enviar ao laboratório",
      },
    },
  },
};
export default module;
