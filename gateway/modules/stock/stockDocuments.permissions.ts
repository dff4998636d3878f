/*
 * Declares, as plain data, the stock resources that rights can be given for, with their Portuguese
 * labels. Some name one more action under `further`, while the purchase suggestion sets its own
 * `actions`, just reading and creating.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Estoque",
  resources: {
    "estoque.ajuste": {
      name: "Ajustes de estoque",
      description: "Contagens e acertos de saldo",
      further: { finaliza: "Finalizar" },
    },
    "estoque.correcao": {
      name: "Correções de movimentos",
      description: "Movimentos lançados no produto ou no local errado",
      further: { efetiva: "Efetivar" },
    },
    "estoque.inventario": {
      name: "Inventários",
      description: "O que havia em estoque no fim de um dia, e quanto valia",
    },
    "estoque.sugestao": {
      name: "Sugestão de compras",
      actions: { consulta: "Consultar", cria: "Gerar pedidos e cotações" },
    },
  },
};
export default module;
