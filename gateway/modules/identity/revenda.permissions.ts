/*
 * Labels, in Portuguese, the client-companies resource of resellers and its two actions: asking
 * for support access and entering unanswered.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Revenda",
  resources: {
    "revenda.cliente": {
      name: "Empresas clientes",
      description: "Suporte às empresas que a revenda atende",
      actions: { suporte: "Pedir acesso de suporte", dispensa: "Entrar sem a resposta do cliente" },
    },
  },
};
export default module;
