import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: {
    "vendas.pdv": { name: "Ponto de venda", description: "Vender no caixa. Itens e pagamentos seguem os direitos de Pedidos" },
  },
};
export default module;
