/** Card sales as acquirers report them: how their files name things, and when the money comes. For both sides. */
import type { RecebimentoJson, SituacaoJson, VendaCartaoJson } from "#schema/vendacartao/venda_cartao_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { plainWord, tableColumns, type TableColumn } from "../../../core/fields/table.ts";
import { toDayTimestamp } from "../../../core/format/dates.ts";
import { readDate } from "../../../core/format/typedDate.ts";
import { dayOf } from "../../../core/money/days.ts";
import { addDays } from "../../../core/money/dueDates.ts";
import { fromCents, percentOf, split, toCents } from "../../../core/money/money.ts";
import { type AcquirerTerms, daysOfPlan, feePercent } from "../../titles/shared/instalments.ts";
import { isCard, paymentTypeOptions, type PaymentType } from "../../titles/shared/paymentTypes.ts";

/** What is paid at card machines, as the payment methods name it. */
export const cardTypes = paymentTypeOptions
  .filter(({ value }) => isCard(value) || value === "PIX")
  .map(({ value, label }) => ({
    value,
    label: label.replace(/^Cartão de (.)/, (_, first: string) => first.toUpperCase()),
  }));

export const cardTypeText = (type = ""): string => cardTypes.find(({ value }) => value === type)?.label ?? type;

export const saleStates: { value: SituacaoJson; label: string }[] = [
  { value: "SITUACAO_PENDENTE", label: "Fora do caixa" },
  { value: "SITUACAO_CONCILIADA", label: "No caixa" },
  { value: "SITUACAO_ACERTADA", label: "Acertada" },
  { value: "SITUACAO_CANCELADA", label: "Cancelada" },
];

const saleOrigins = [
  { value: "ORIGEM_ARQUIVO", label: "Arquivo" },
  { value: "ORIGEM_WEBHOOK", label: "Enviada pela adquirente" },
  { value: "ORIGEM_MANUAL", label: "Digitada" },
];

export const cardSaleFields = {
  [OF]: "vendacartao.VendaCartao",
  dataHora: { caption: "Data da venda", type: "datetime" },
  adquirenteNome: { caption: "Adquirente" },
  adquirenteCnpj: { caption: "CNPJ da adquirente" },
  tipoPagamento: { caption: "Tipo de pagamento", options: cardTypes },
  bandeira: { caption: "Bandeira" },
  produto: { caption: "Produto" },
  parcelas: { caption: "Parcelas", type: "number" },
  valorBruto: { caption: "Valor bruto", type: "currency" },
  valorTaxa: { caption: "Taxa", type: "currency" },
  valorLiquido: { caption: "Valor líquido", type: "currency" },
  nsu: { caption: "NSU" },
  codigoAutorizacao: { caption: "Autorização" },
  cartao: { caption: "Cartão" },
  terminal: { caption: "Maquininha" },
  estabelecimento: { caption: "Estabelecimento" },
  transacaoId: { caption: "Código da transação" },
  origemId: { caption: "Código na origem" },
  situacao: { caption: "Situação", options: saleStates },
  origem: { caption: "Origem", options: saleOrigins },
  pedidoNumero: { caption: "Pedido", type: "number" },
  vendedorNome: { caption: "Vendedor" },
} satisfies Fields<VendaCartaoJson>;

/** "Crédito parcelado", "DEBIT" and "Voucher refeição" as the payment methods say it. */
export function cardTypeOf(text: string): PaymentType | undefined {
  const word = plainWord(text);
  const known = cardTypes.find(({ value, label }) => plainWord(value) === word || plainWord(label) === word);
  if (known) return known.value;
  if (/debit/.test(word)) return "CARTAO DEBITO";
  if (/credit|parcelad|avista/.test(word)) return "CARTAO CREDITO";
  if (/pix/.test(word)) return "PIX";
  if (/refei/.test(word)) return "VALE REFEICAO";
  if (/combust|frota/.test(word)) return "VALE COMBUSTIVEL";
  if (/presente|gift/.test(word)) return "VALE PRESENTE";
  return /aliment|voucher|vale/.test(word) ? "VALE ALIMENTACAO" : undefined;
}

export const isCancelledText = (text = ""): boolean =>
  /cancel|estorn|desfeit|negad|recusad|refund|void/.test(plainWord(text));

/** A line of an acquirer's file. */
export interface CardSaleLine extends Omit<VendaCartaoJson, "situacao"> {
  situacao?: string;
  /** The time, "14:05", where the file has a column of its own for it. */
  hora?: string;
  /** When the acquirer pays the first instalment. */
  previsao?: string;
}

/** Portals write a fee with a minus or without. */
const amount = (
  key: "valorBruto" | "valorTaxa" | "valorLiquido",
  aliases: string[],
  required = false,
): [TableColumn<CardSaleLine>] => {
  const [column] = tableColumns<CardSaleLine, typeof cardSaleFields>(cardSaleFields, { [key]: { aliases, required } });
  return [
    {
      ...column!,
      write(record, text) {
        const problem = column!.write!(record, text.replace(/R\$/i, "").trim());
        if (!problem && record[key]) record[key] = Math.abs(Number(record[key]));
        return problem;
      },
    },
  ];
};

const texts = (chosen: Parameters<typeof tableColumns<CardSaleLine, typeof cardSaleFields>>[1]) =>
  tableColumns<CardSaleLine, typeof cardSaleFields>(cardSaleFields, chosen);

/** Columns of the acquirers' sales files, known by their headings. */
export const cardSaleColumns: readonly TableColumn<CardSaleLine>[] = [
  ...texts({
    dataHora: {
      required: true,
      aliases: [
        "Data",
        "Data venda",
        "Data e hora",
        "Data/hora",
        "Data da transação",
        "Data e hora da venda",
        "Data da autorização",
      ],
    },
  }),
  {
    key: "hora",
    caption: "Hora da venda",
    aliases: ["Hora", "Horário", "Hora da transação"],
    read: ({ hora }) => hora,
    write(record, text) {
      if (!readDate(`01/01/2020 ${text}`, true)) return `Hora da venda: "${text}" não é uma hora`;
      record.hora = text;
    },
  },
  {
    key: "tipoPagamento",
    caption: cardSaleFields.tipoPagamento.caption,
    required: true,
    aliases: ["Forma de pagamento", "Modalidade", "Tipo", "Tipo da venda", "Tipo de transação", "Meio de pagamento"],
    read: ({ tipoPagamento }) => cardTypeText(tipoPagamento),
    write(record, text) {
      const type = cardTypeOf(text);
      if (!type) return `Tipo de pagamento: "${text}" não é conhecido`;
      record.tipoPagamento = type;
    },
  },
  ...amount(
    "valorBruto",
    ["Valor", "Valor da venda", "Valor da transação", "Bruto", "Valor bruto da venda", "Valor bruto da transação"],
    true,
  ),
  ...amount("valorTaxa", ["Valor da taxa", "Desconto", "Taxas", "Valor descontado", "Taxa/tarifa"]),
  ...amount("valorLiquido", ["Líquido", "Valor a receber", "Valor líquido da venda", "Valor líquido da transação"]),
  ...texts({
    parcelas: { aliases: ["Quantidade de parcelas", "Número de parcelas", "Qtd parcelas", "Total de parcelas"] },
    bandeira: {},
    produto: {},
    nsu: { aliases: ["NSU/DOC", "NSU/CV", "Comprovante de venda", "Número do comprovante", "DOC"] },
    codigoAutorizacao: { aliases: ["Código de autorização", "Cód. autorização", "Autorização"] },
    cartao: { aliases: ["Número do cartão", "Cartão mascarado"] },
    terminal: { aliases: ["Terminal", "Número da maquininha", "Número lógico", "Máquina"] },
    estabelecimento: { aliases: ["Código do estabelecimento", "EC", "Loja"] },
    transacaoId: { aliases: ["ID da transação", "TID", "Transação"] },
    adquirenteNome: {},
    adquirenteCnpj: {},
  }),
  {
    key: "previsao",
    caption: "Previsão de pagamento",
    aliases: ["Data prevista", "Data de recebimento", "Previsão de recebimento", "Data do pagamento"],
    read: ({ previsao }) => previsao,
    write(record, text) {
      const date = readDate(text);
      if (!date) return `Previsão de pagamento: "${text}" não é uma data`;
      record.previsao = toDayTimestamp(date);
    },
  },
  {
    key: "situacao",
    caption: "Situação",
    aliases: ["Status", "Status da venda", "Situação da venda"],
    read: ({ situacao }) => situacao,
    write: (record, text) => void (record.situacao = text),
  },
];

/** What the acquirer keeps: what it says, else what the payment method expects. */
export function feeOf(
  { valorBruto, valorTaxa, valorLiquido, parcelas }: VendaCartaoJson,
  method: AcquirerTerms = {},
): number {
  const gross = toCents(valorBruto);
  if (toCents(valorTaxa)) return Math.min(gross, toCents(valorTaxa));
  if (toCents(valorLiquido)) return Math.max(0, gross - toCents(valorLiquido));
  const rated = split(gross, Math.max(1, parcelas ?? 1), "first").map((part, index) =>
    percentOf(part, feePercent(method, index)),
  );
  return Math.min(
    gross,
    rated.reduce((total, fee) => total + fee, toCents(method.taxaValorFixo)),
  );
}

/** When the acquirer pays how much: as it announced, else by the payment method's days, else monthly. */
export function scheduleOf(sale: VendaCartaoJson, method: AcquirerTerms = {}): Required<RecebimentoJson>[] {
  const gross = toCents(sale.valorBruto);
  const announced = (sale.recebimentos ?? []).filter(
    ({ valorLiquido, dataPrevista }) => toCents(valorLiquido) > 0 && dataPrevista,
  );
  const isWhole = announced.length > 0 && announced.length >= (sale.parcelas || 1);
  if (isWhole) {
    return announced.map(({ parcela, valorBruto, valorLiquido, dataPrevista }, index) => ({
      parcela: parcela || index + 1,
      valorBruto: Number(valorBruto || valorLiquido),
      valorLiquido: Number(valorLiquido),
      dataPrevista: dataPrevista!,
    }));
  }
  const count = Math.max(1, sale.parcelas ?? 1);
  const net = split(gross - feeOf(sale, method), count, "first");
  const day = dayOf(sale.dataHora ?? new Date());
  const first = announced[0]?.dataPrevista ? dayOf(announced[0].dataPrevista) : undefined;
  return split(gross, count, "first").map((part, index) => {
    const usual = sale.tipoPagamento === "CARTAO CREDITO" ? 30 * (index + 1) : 1;
    const days = daysOfPlan(method, index) ?? (count === 1 ? method.adquirenteDiasRecebimentoTotal || usual : usual);
    const due = first ? addDays(first, 30 * index) : addDays(day, Number(days));
    return {
      parcela: index + 1,
      valorBruto: fromCents(part),
      valorLiquido: fromCents(net[index]!),
      dataPrevista: new Date(`${due}T12:00:00`).toISOString(),
    };
  });
}
