/** The kinds of record that have tags of their own. */
export const tagTypes = [
  { value: "PERSON", label: "Pessoas" },
  { value: "PEDIDO", label: "Pedidos" },
  { value: "PRODUTO", label: "Produtos" },
  { value: "DEAL", label: "Negócios" },
  { value: "CASE", label: "Atendimentos" },
  { value: "PRODUCTION_ORDER", label: "Ordens de produção" },
];
