/*
 * Gives titles, single payments and cancel requests their Portuguese captions and tells how each
 * value is presented. Every table names its message under the key OF and is checked against that
 * message's JSON type, so a caption stands beside the exact name of the data. Choices come from
 * option lists: two are defined here and shared as they are, those for payment types and origins
 * are imported. situationText reads the same list of situations as the titles' field, so a label
 * changed there changes in both places.
 */
import type { CancelarRequestJson } from "#schema/contas/operations_pb.js";
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { formatDocument } from "../../../core/format/text.ts";
import { paymentTypeOptions } from "./paymentTypes.ts";
import { titleSourceOptions } from "./titleSources.ts";

/**
 * The values are the codes that situationText compares with the stored situacao. A code that is
 * not listed is shown as it stands, and a missing one as empty text. "Substituído" has no row,
 * because it is derived from QUITADO together with baixadoSistema and is no situation of its own.
 */
export const situacoes = [
  { value: "PENDENTE", label: "Pendente", text: "Pendente" },
  { value: "QUITADO", label: "Quitado", text: "Quitado" },
  { value: "CANCELADO", label: "Cancelado", text: "Cancelado" },
];

/** What became of a title, in a word. One that was gathered or renegotiated is settled without being paid. */
export const situationText = ({ situacao, baixadoSistema }: ContasJson): string =>
  baixadoSistema && situacao === "QUITADO"
    ? "Substituído"
    : (situacoes.find(({ value }) => value === situacao)?.label ?? situacao ?? "");

/**
 * The values are stored codes, so they must stay as they are, while the wording may change. The
 * label names the period ("Quinzenal"), the text says it as part of a sentence ("A cada 15 dias").
 */
export const periods = [
  { value: "SEMANAL", label: "Semanal", text: "Toda semana" },
  { value: "QUINZENAL", label: "Quinzenal", text: "A cada 15 dias" },
  { value: "MENSAL", label: "Mensal", text: "Todo mês" },
  { value: "BIMESTRAL", label: "Bimestral", text: "A cada 2 meses" },
  { value: "TRIMESTRAL", label: "Trimestral", text: "A cada 3 meses" },
  { value: "SEMESTRAL", label: "Semestral", text: "A cada 6 meses" },
  { value: "ANUAL", label: "Anual", text: "Todo ano" },
];

/**
 * Keys are field names of the title, or paths such as "pagamentos[*].caixaNome" for a field within
 * its payments. Captions are not unique: pessoaId and pessoaNome are both "Pessoa",
 * multaPercentual and multaDiaPercentual both "Multa (%)", so only the key identifies a field. An
 * id has a lookup, whose name must be the property of the record found: `name` for Person, but
 * `nome` for PlanoConta and CentroCusto. `satisfies` checks the table without widening it, so its
 * exact keys stay known to whoever uses its type.
 */
export const titleFields = {
  [OF]: "contas.Contas",
  numero: { caption: "Número", type: "number" },
  situacao: { caption: "Situação", options: situacoes },
  situacaoDias: { caption: "Vencimento em dias" },
  descricao: { caption: "Descrição" },
  pessoaId: { caption: "Pessoa", lookup: { screen: "Person", name: "name" } },
  pessoaNome: { caption: "Pessoa" },
  pessoaCpfCnpj: { caption: "CPF/CNPJ", show: formatDocument },
  pessoaReferenciaNome: { caption: "Pessoa de referência" },
  planoContaId: { caption: "Plano de contas", lookup: { screen: "PlanoConta", name: "nome" } },
  planoContaNome: { caption: "Plano de contas" },
  centroCustoId: { caption: "Centro de custo", lookup: { screen: "CentroCusto", name: "nome" } },
  centroCustoNome: { caption: "Centro de custo" },
  valor: { caption: "Valor", type: "currency" },
  divida: { caption: "Dívida", type: "currency" },
  totalPago: { caption: "Pago", type: "currency" },
  vencimento: { caption: "Vencimento", type: "date" },
  previsaoPagamento: { caption: "Previsão de pagamento", type: "date" },
  dataHoraQuitacao: { caption: "Quitação", type: "date" },
  ultimoPagamentoEm: { caption: "Último pagamento", type: "date" },
  createdAt: { caption: "Emissão", type: "date" },
  importadaEm: { caption: "Importada em", type: "date" },
  parcela: { caption: "Parcela" },
  numDocumento: { caption: "Documento" },
  tipoPagamento: { caption: "Tipo de pagamento", options: paymentTypeOptions },
  periodicidade: { caption: "Repete", options: periods },
  baixaAutomatica: { caption: "Baixa automática", type: "boolean" },
  baixadoSistema: { caption: "Baixada pelo sistema", type: "boolean" },
  diasAtraso: { caption: "Dias em atraso", type: "number" },
  jurosMesPercentual: { caption: "Juros ao mês (%)", type: "%" },
  multaPercentual: { caption: "Multa (%)", type: "%" },
  obs: { caption: "Observação" },
  motivoCancelamento: { caption: "Motivo do cancelamento" },
  origem: { caption: "Origem", options: titleSourceOptions },
  tipoMoeda: {
    caption: "Moeda",
    options: [
      { value: "BRL", label: "Real" },
      { value: "USD", label: "Dólar" },
    ],
  },
  pagamentos: { caption: "Pagamentos" },
  "pagamentos[*].caixaNome": { caption: "Conta" },
  "pagamentos[*].formaPagamentoNome": { caption: "Forma de pagamento" },
  pessoaReferenciaCpfCnpj: { caption: "CPF/CNPJ de referência", show: formatDocument },
  parcelas: { caption: "Parcelas", type: "number" },
  cotacaoMoeda: { caption: "Cotação", type: "number", decimals: 4 },
  jurosDiaPercentual: { caption: "Juros ao dia (%)", type: "%" },
  jurosDiaValor: { caption: "Juros por dia em valor", type: "currency" },
  jurosDiasAposVencimento: { caption: "Juros a partir do dia", type: "number" },
  multaDiaPercentual: { caption: "Multa (%)", type: "%" },
  multaDiaValor: { caption: "Multa em valor", type: "currency" },
  multaDiasAposVencimento: { caption: "Multa a partir do dia", type: "number" },
  descontoDiaPercentual: { caption: "Desconto por antecipação (%)", type: "%" },
  descontoDiaValor: { caption: "Desconto em valor", type: "currency" },
  descontoDiasAteVencimento: { caption: "Até quantos dias antes", type: "number" },
  diasPagamentoAposVencimento: { caption: "Aceita pagamento até (dias)", type: "number" },
  periodicidadeQuantidade: { caption: "Quantas vezes", type: "number" },
  periodicidadeDiaBase: { caption: "Dia do vencimento", type: "number" },
  taxaAdm: { caption: "Taxa (%)", type: "%" },
  taxaValorFixo: { caption: "Taxa fixa", type: "currency" },
  chequeNomeTitular: { caption: "Titular do cheque" },
  chequeNumero: { caption: "Número do cheque" },
  chequeAgencia: { caption: "Agência do cheque" },
  chequeCc: { caption: "Conta do cheque" },
  "pagamentos[*].valor": { caption: "Valor pago" },
  "pagamentos[*].obs": { caption: "Observação" },
} satisfies Fields<ContasJson>;

/**
 * For a payment handled by itself. Within a title the same note is reached as "pagamentos[*].obs",
 * so the two captions should stay alike.
 */
export const pagamentoFields = {
  [OF]: "contas.Pagamento",
  obs: { caption: "Observação" },
} satisfies Fields<PagamentoJson>;

/**
 * The request calls the reason motivo, whereas the title has it as motivoCancelamento; the keys
 * can't be exchanged.
 */
export const cancelTitleFields = {
  [OF]: "contas.CancelarRequest",
  motivo: { caption: "Motivo" },
} satisfies Fields<CancelarRequestJson>;
