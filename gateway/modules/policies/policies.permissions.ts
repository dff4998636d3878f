/*
 * Declares the permission resources of the sales area as plain data: each key has a display name,
 * `further` adds named rights of its own, and the resource for repurchase reminders spells out its
 * `actions`.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: {
    "vendas.desconto": {
      name: "Regras de desconto e cupons",
      further: { libera: "Liberar regra acima do desconto máximo" },
    },
    "vendas.meta": { name: "Metas de vendas" },
    "vendas.devolucao": {
      name: "Devoluções",
      further: {
        finaliza: "Finalizar, emitir carta de crédito e nota de devolução",
        dinheiro: "Liberar devolução em dinheiro",
      },
    },
    "vendas.recompra": {
      name: "Lembretes de recompra",
      actions: { consulta: "Consultar", altera: "Enviar, adiar e dispensar" },
    },
  },
};
export default module;
