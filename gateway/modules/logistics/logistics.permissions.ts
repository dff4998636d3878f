/*
 * Declares the permissions of logistics: one resource for shipments, with invoicing as a further
 * action, and one for drivers, which names its own two actions. Resource and action joined by a
 * dot form the key that a user group holds, such as "logistica.entrega.altera".
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Logística",
  resources: {
    "logistica.carregamento": {
      name: "Carregamentos",
      description: "Pedidos que saem juntos, entregas e configurações",
      further: { fatura: "Faturar os pedidos" },
    },
    "logistica.entrega": {
      name: "Entregas do motorista",
      description: "Só os carregamentos em que ele é o motorista",
      actions: { consulta: "Consultar", altera: "Registrar entregas" },
    },
  },
};
export default module;
