import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Compras",
  resources: {
    "compras.pedido": {
      name: "Pedidos de compra",
      further: {
        recebe: "Registrar o recebimento de mercadorias",
        aprovacao: "Liberar a emissão acima do valor que pede aprovação",
      },
    },
    "compras.cotacao": {
      name: "Cotações",
      description: "Preços pedidos a vários fornecedores",
      further: { aprova: "Escolher os vencedores" },
    },
  },
};
export default module;
