/** What the assistant's tools have to do with. */
export const toolDomains = [
  { key: "financial", label: "Financeiro" },
  { key: "fiscal", label: "Fiscal" },
  { key: "message_template", label: "Modelos de mensagem" },
  { key: "person", label: "Pessoas" },
  { key: "product", label: "Produtos" },
  { key: "report", label: "Relatórios" },
  { key: "posto", label: "Posto de combustível" },
  { key: "sales", label: "Vendas" },
] as const;
