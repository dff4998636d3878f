import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Financeiro",
  resources: {
    "financeiro.caixa": { name: "Contas de caixa e banco", description: "Onde o dinheiro da empresa está" },
    "financeiro.movimento_caixa": { name: "Movimentos de caixa", description: "Entradas e saídas de cada conta" },
    "financeiro.fechamento_caixa": {
      name: "Fechamentos de caixa",
      description: "Conferência do que os operadores contaram",
      further: { aceita: "Aceitar e rejeitar fechamentos" },
    },
    "financeiro.conciliacao": {
      name: "Conciliação bancária",
      description: "Extratos dos bancos e o que corresponde a cada linha",
    },
    "financeiro.venda_cartao": {
      name: "Vendas em cartão",
      description: "O que as adquirentes informam, ao lado do que está no caixa",
      further: {
        importacao: "Importar arquivos e ver os endereços das adquirentes",
        acerto: "Acertar vendas com o caixa e desfazer acertos",
      },
    },
    "financeiro.dre": { name: "DRE", description: "Resultado da empresa por conta do plano" },
    "cadastros.plano_contas": { name: "Plano de contas" },
    "cadastros.centro_custo": { name: "Centros de custo" },
  },
};
export default module;
