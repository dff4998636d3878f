/** What the history of sales documents calls parts of them beside their fields; an empty text leaves out what the system keeps for itself. */
export const historyTexts: Record<string, string> = {
  events: "", alteracoes: "", revisao: "", pedidoId: "", orgId: "", orgNome: "", userId: "", numeroItem: "", valorUnitarioOriginal: "",
  comissionadoId: "", qrCodeDocumento: "", stockDecreaseApplied: "", categoriaId: "", endCidadeCodigo: "", webhooks: "", producaoEnviada: "",
  valorLiquido: "", adquirenteValorReceber: "", vendedorId: "", produtoId: "", servicoId: "", tecnicoId: "", formaPagamentoId: "",
  vendedorNome: "Vendedor", clienteNome: "Cliente", observacao: "Observação impressa", parcelas: "Parcelas", composicao: "Composição",
  produtoNome: "Produto", tecnicoNome: "Técnico", custoUnitario: "Custo", subtotal: "Subtotal", total: "Total",
  descontoRateado: "Parte no desconto do pedido", comissaoPercentual: "Comissão (%)", tipoPagamento: "Tipo de pagamento", vencimento: "Vencimento",
  recompraDias: "Recompra (dias)", nome: "Nome", name: "Nome", number: "Número", value: "Tag",
};
