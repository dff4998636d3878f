/** What the history of sales documents calls their parts; an empty text leaves out what the system keeps for itself. */
export const historyTexts: Record<string, string> = {
  events: "", alteracoes: "", revisao: "", pedidoId: "", orgId: "", orgNome: "", userId: "", numeroItem: "", valorUnitarioOriginal: "", comissionadoId: "", qrCodeDocumento: "",
  stockDecreaseApplied: "", categoriaId: "", endCidadeCodigo: "", webhooks: "", producaoEnviada: "", valorLiquido: "", adquirenteValorReceber: "",
  pessoa: "Cliente", vendedor: "Vendedor", vendedorNome: "Vendedor", vendedorId: "", clienteNome: "Cliente", tipo: "Tipo", obs: "Observação", observacao: "Observação impressa",
  produtos: "Produtos", servicos: "Serviços", pagamentos: "Pagamentos", parcelas: "Parcelas", composicao: "Composição",
  produtoNome: "Produto", servicoNome: "Serviço", produtoId: "", servicoId: "", tecnicoNome: "Técnico", tecnicoId: "", quantidade: "Quantidade", valorUnitario: "Preço", custoUnitario: "Custo",
  subtotal: "Subtotal", total: "Total", valorTotalProduto: "Total de produtos", valorTotalServico: "Total de serviços", valorFrete: "Frete",
  descontoValor: "Desconto", descontoRateado: "Parte no desconto do pedido", acrescimoValor: "Acréscimo", comissaoValor: "Comissão", comissaoPercentual: "Comissão (%)",
  formaPagamentoNome: "Forma de pagamento", formaPagamentoId: "", tipoPagamento: "Tipo de pagamento", numeroParcelas: "Parcelas", vencimento: "Vencimento",
  dataHoraFechamento: "Fechado em", diasGarantia: "Garantia (dias)", dataFimGarantia: "Garantia até", recompraDias: "Recompra (dias)",
  os: "Ordem de serviço", tipoObjetoNome: "Objeto", marcaNome: "Marca", modelo: "Modelo", km: "Quilometragem", chassi: "Chassi", numeroSerie: "Nº de série ou placa", defeitoReclamado: "Defeito reclamado", acessorios: "Acessórios",
  parecerTecnico: "Parecer técnico", responsavelTecnicoNome: "Responsável técnico", delivery: "Entrega", tags: "Tags",
  ped: "Pedido", orc: "Orçamento",
};
