/*
 * Declares the permission resources of the sales area, with the names under which people see them.
 * It is data only: no check happens here.
 */
import type { PermissionModule } from "../../core/permissions.ts";

/**
 * The key identifies a resource and `name` is its label. Two keys begin with "cadastros." although
 * they stand in this sales module, so the prefix does not tell where a resource is declared. Only
 * "vendas.pedido" lists further rights.
 */
const module: PermissionModule = {
  name: "Vendas",
  resources: {
    "vendas.pedido": {
      name: "Pedidos",
      further: {
        preco: "Alterar preço unitário",
        comissao: "Definir a comissão de um item",
        desconto_pedido: "Liberar desconto e preço fora do limite",
        cancelamento: "Liberar cancelamento de venda fechada",
        estorno: "Liberar estorno de pagamento",
        importa: "Importar vendas já pagas em outro programa",
      },
    },
    "vendas.os": { name: "Ordens de serviço" },
    "vendas.orcamento": { name: "Orçamentos" },
    "vendas.carrinho": { name: "Carrinhos da loja virtual" },
    "vendas.contrato": { name: "Contratos" },
    "vendas.plano_cobranca": { name: "Planos de cobrança", description: "Cobranças que saem sozinhas" },
    "vendas.autorizacao": { name: "Autorizações", description: "Vendas por convênio" },
    "vendas.rentcar": { name: "Locações de veículos" },
    "cadastros.formapagamento": { name: "Formas de pagamento" },
    "cadastros.acompanhamento": { name: "Etapas", description: "Etapas de pedidos, ordens de serviço e orçamentos" },
  },
};
export default module;
