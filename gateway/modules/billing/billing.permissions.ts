/*
 * Declares the permissions of the billing area as plain data: three resources with Portuguese
 * labels, of which the boletos alone spell out four actions, while the others give no actions.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Financeiro",
  resources: {
    "financeiro.cobranca": { name: "Cobranças enviadas" },
    "financeiro.boletos": {
      name: "Boletos",
      description: "Boletos das carteiras, remessas e retornos",
      actions: {
        consulta: "Consultar",
        cria: "Emitir",
        altera: "Cancelar, gerar remessa e ler retorno",
        exclui: "Excluir",
      },
    },
    "financeiro.carteira": { name: "Carteiras de cobrança", description: "Os convênios com os bancos" },
  },
};
export default module;
