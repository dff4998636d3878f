import type {
  ConfirmPublicOrderReceiptRequestJson,
  RespondPublicDocumentoRequestJson,
} from "#schema/pedido/public_pb.js";
import type { AcompanhamentoJson } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/** What the fields of sales documents of every type are called. */
export const documentFields = {
  [OF]: "pedido.Pedido",
  tipo: {
    caption: "Tipo",
    options: [
      { value: "ped", label: "Pedido" },
      { value: "orc", label: "Orçamento" },
    ],
  },
  situacao: {
    caption: "Situação",
    options: ["PENDENTE", "FECHADO", "CANCELADO", "USADO EM MESCLAGEM"].map((value) => ({ value, label: value })),
  },
  numero: { caption: "Número", type: "number" },
  localId: { caption: "Número do caixa" },
  createdAt: { caption: "Data/Hora Criação", type: "datetime" },
  dataHoraFechamento: { caption: "Fechamento", type: "datetime" },
  previsaoEntrega: { caption: "Previsão de entrega", type: "datetime" },
  previsaoEntregaDescricao: { caption: "Prazo combinado" },
  dataHoraEntrega: { caption: "Entrega", type: "datetime" },
  dataFimGarantia: { caption: "Garantia até", type: "date" },
  diasGarantia: { caption: "Garantia do documento (dias)", type: "number" },

  pessoa: { caption: "Cliente" },
  "pessoa.id": { caption: "Cliente", lookup: { screen: "Person", name: "name", filter: { type: "customer" } } },
  "pessoa.nome": { caption: "Cliente" },
  vendedor: { caption: "Vendedor" },
  "vendedor.id": { caption: "Vendedor", lookup: { screen: "Person", name: "name", filter: { type: "salesman" } } },
  "vendedor.nome": { caption: "Vendedor" },
  "origin.name": { caption: "Origem" },
  externalReference: { caption: "Referência na origem" },
  "acompanhamento.name": { caption: "Etapa" },
  tags: { caption: "Tags" },
  "tags[*].value": { caption: "Tag" },
  obs: { caption: "Observações" },

  produtos: { caption: "Produtos" },
  "produtos[*].nome": { caption: "Produto" },
  "produtos[*].quantidade": { caption: "Quantidade" },
  "produtos[*].valorUnitario": { caption: "Preço" },
  "produtos[*].descontoValor": { caption: "Desconto" },
  "produtos[*].acrescimoValor": { caption: "Acréscimo" },
  "produtos[*].diasGarantia": { caption: "Garantia (dias)" },
  "produtos[*].obs": { caption: "Observação" },
  "produtos[*].pecas": { caption: "Peças" },
  servicos: { caption: "Serviços" },
  "servicos[*].servicoNome": { caption: "Serviço" },
  "servicos[*].quantidade": { caption: "Quantidade" },
  "servicos[*].valorUnitario": { caption: "Preço" },
  pagamentos: { caption: "Pagamentos" },
  "pagamentos[*].formaPagamentoNome": { caption: "Forma de pagamento" },
  "pagamentos[*].numeroParcelas": { caption: "Parcelas" },

  valorTotalProduto: { caption: "Total de produtos", type: "currency" },
  valorTotalServico: { caption: "Total de serviços", type: "currency" },
  valorFrete: { caption: "Frete", type: "currency" },
  descontoValor: { caption: "Desconto", type: "currency" },
  acrescimoValor: { caption: "Acréscimo", type: "currency" },
  acrescimoPercentual: { caption: "Acréscimo (%)", type: "%" },
  acrescimoFixo: { caption: "Acréscimo em reais", type: "boolean" },
  comissaoValor: { caption: "Comissão", type: "currency" },
  valorTotal: { caption: "Total", type: "currency" },
  valorNotas: { caption: "Impostos da nota", type: "currency" },
  valorAbatido: { caption: "Devolvido", type: "currency" },
  valorTotalPago: { caption: "Total Pago", type: "currency" },
  divida: { caption: "Falta pagar", type: "currency" },
  nfceNumero: { caption: "Nº da NFC-e", type: "number" },
  nfeNumero: { caption: "Nº da NF-e", type: "number" },

  os: { caption: "Ordem de serviço" },
  "os.tipoObjetoNome": { caption: "Objeto" },
  "os.marcaNome": { caption: "Marca" },
  "os.modelo": { caption: "Modelo" },
  "os.numeroSerie": { caption: "Nº de série ou placa" },
  "os.chassi": { caption: "Chassi" },
  "os.km": { caption: "Quilometragem" },
  "os.defeitoReclamado": { caption: "Defeito reclamado" },
  "os.acessorios": { caption: "Acessórios deixados" },
  "os.parecerTecnico": { caption: "Parecer técnico" },
  "os.responsavelTecnicoNome": { caption: "Responsável técnico" },
  "os.observacoesInternas": { caption: "Observações internas" },
  "os.garantidorSenha": { caption: "Senha da garantia" },

  "contract.number": { caption: "Número Contrato" },
  "contract.recurrenceDueDate": { caption: "Próximo ciclo", type: "date" },
  delivery: { caption: "Entrega" },
  "delivery.vehiclePlate": { caption: "Placa do veículo" },
  "delivery.vehicleUf": { caption: "UF do veículo" },
  "delivery.vehicleRntc": { caption: "RNTC" },
  "delivery.deliveryInstructions": { caption: "Instruções de entrega" },
  "customerPurchase.commitmentNumber": { caption: "Nº do empenho" },
  "customerPurchase.orderNumber": { caption: "Pedido de compra do cliente" },
  "customerPurchase.contractNumber": { caption: "Contrato do cliente" },
  "qrCodeDocumento.diasValidade": { caption: "Link vale por (dias)" },
  "transactionsOnline.maxInstallments": { caption: "Máximo de parcelas" },
  postoPlaca: { caption: "Placa" },
  "produtos[*].un": { caption: "UN" },
} satisfies Fields<PedidoJson>;

export const acompanhamentoFields = {
  [OF]: "acompanhamento.Acompanhamento",
  name: { caption: "Nome do pipeline" },
} satisfies Fields<AcompanhamentoJson>;

export const confirmReceiptFields = {
  [OF]: "pedido.ConfirmPublicOrderReceiptRequest",
  confirmerName: { caption: "Seu nome" },
} satisfies Fields<ConfirmPublicOrderReceiptRequestJson>;

export const quoteAnswerFields = {
  [OF]: "pedido.RespondPublicDocumentoRequest",
  nome: { caption: "Seu nome" },
  mensagem: { caption: "Mensagem" },
} satisfies Fields<RespondPublicDocumentoRequestJson>;
