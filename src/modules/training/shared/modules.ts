/** What everybody learns first, whatever the company uses. */
export const BASE_MODULE = "inicio";

/** Code of the lessons of a module, and the module keys of which any one makes them available. */
export const trainingModules: Record<string, string[]> = {
  cadastros: ["pessoa", "tag"],
  vendas: ["vendas.pedido", "vendas.orcamento"],
  caixa: ["vendas.pdv"],
  estoque: ["estoque.produto"],
  fiscal: ["fiscal.nfe", "fiscal.nfce", "fiscal.nfse"],
  financeiro: ["financeiro.contas_receber", "financeiro.contas_pagar"],
  servicos: ["servico"],
  crm: ["crm.deal"],
  empresa: ["sistema.config"],
};
