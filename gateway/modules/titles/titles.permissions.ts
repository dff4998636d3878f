/*
 * Declares the financial module's resources and their rights as plain data. Payables and
 * receivables are built by one helper, so a right added to the shared set appears in both.
 */
import type { PermissionModule, Resource } from "../../core/permissions.ts";

const further = {
  baixa: "Dar baixa e estornar pagamentos",
  cancelamento: "Cancelar",
  importacao: "Importar de arquivo",
  exportacao: "Exportar para arquivo",
  "ai.le_documento": "Ler documentos com IA",
};
const titles = (name: string, description: string): Resource => ({ name, description, further });

/**
 * Receivables spread the shared rights again because their own `further` replaces the helper's;
 * without that spread only `estorno` would remain.
 */
const module: PermissionModule = {
  name: "Financeiro",
  resources: {
    "financeiro.contas_pagar": titles("Contas a pagar", "O que a empresa deve"),
    "financeiro.contas_receber": {
      ...titles("Contas a receber", "O que os clientes devem"),
      further: { ...further, estorno: "Liberar estorno de pagamento" },
    },
    "financeiro.recibo": { name: "Recibos" },
    "financeiro.carta_credito": {
      name: "Cartas de crédito",
      description: "Crédito de devoluções, para usar em compras",
    },
    "financeiro.cashback": { name: "Cashback", description: "O que o cliente ganha comprando" },
  },
};
export default module;
