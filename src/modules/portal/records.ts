/** What the gateway sends, in one shape for each kind. Keys may come in lower camel case or in snake case. */
import { toDate, type DateValue } from "@/core/format/dates";

// The pages read whatever else a record has.
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Raw = Record<string, any>;

/**
 * The cast does no checking; a value of any kind goes to toDate as it came.
 */
const dateOf = (value: unknown): Date | null => toDate(value as DateValue);
/**
 * Takes the first truthy value, so an empty string, 0 or null gives way to the next one:
 * textOf("", "Caneta") is "Caneta", textOf(12) is "12", and with nothing truthy the answer is "".
 */
const textOf = (...values: unknown[]): string => String(values.find(Boolean) ?? "");
/**
 * Whatever is not an array, null included, becomes an empty list, so callers can map over it
 * without a check.
 */
const listOf = (value: unknown): Raw[] => (Array.isArray(value) ? value : []);

/** Pages of the web and of this system; anything else, such as "javascript:", is no address. */
export function normalizeAddress(value: unknown): string {
  // Trimmed first because both patterns below are tied to the start of the text; a value that is
  // not a string counts as empty.
  const text = typeof value === "string" ? value.trim() : "";
  // The second pattern takes a path with one leading slash. "//host/x" is refused because a
  // browser reads it as another host, and "pedidos/1" because it has neither a scheme nor a slash.
  return /^https?:\/\//i.test(text) || /^\/(?!\/)/.test(text) ? text : "";
}

interface PortalItem extends Raw {
  descricao: string;
  quantidade: number;
  valorTotal: number;
}

/**
 * The spread comes first so that the three cleaned fields win over the raw ones. The amounts use
 * ??, so a 0 that was sent stays 0 and does not fall through to valor_total.
 */
const normalizeItem = (item: Raw): PortalItem => ({
  ...item,
  descricao: textOf(item.descricao, item.nome),
  quantidade: Number(item.quantidade ?? 0),
  valorTotal: Number(item.valorTotal ?? item.valor_total ?? 0),
});

interface Common extends Raw {
  id: string;
  numero?: number;
  situacao?: string;
  valor: number;
  valorTotal: number;
  itens: PortalItem[];
  /**
   * The same array as itens under a second name; a change made through one shows in the other.
   */
  items: PortalItem[];
}

export interface PortalOrder extends Common {
  checkoutUrl: string;
  data: Date | null;
  previsaoEntrega: Date | null;
  vendedor: string;
  /**
   * Null unless the record has an invoice number or a DANFE address; an access key alone does not
   * make one.
   */
  nfe: { numero: unknown; chaveAcesso: string; danfeUrl: string } | null;
}

/**
 * Gives only the fields to be replaced, so a caller must spread it after the record. The two
 * amounts stand in for each other: with only valorTotal 80 both are 80, while a valor of 0 is
 * kept. The two seller names do the same, but there an empty string also counts as missing.
 */
function common(record: Raw) {
  // Lines are read from items; without that list both names hold an empty array.
  const itens = listOf(record.items).map(normalizeItem);
  return {
    data: dateOf(record.data || record.dataHoraRegistro || record.data_hora_registro),
    previsaoEntrega: dateOf(record.previsaoEntrega || record.previsao_entrega),
    vendedor: textOf(record.vendedor, record.vendedorNome),
    vendedorNome: textOf(record.vendedorNome, record.vendedor),
    valor: record.valor ?? record.valorTotal ?? 0,
    valorTotal: record.valorTotal ?? record.valor ?? 0,
    itens,
    items: itens,
  };
}

/**
 * Later spreads win, so the order is raw record, shared fields, then those of an order. The flat
 * nfe fields are gathered into one nfe object, and the flat ones stay on the result as well. The
 * cast goes through unknown because the compiler cannot see which fields an untyped record brings.
 */
export const normalizePedido = (record: Raw): PortalOrder =>
  ({
    ...record,
    ...common(record),
    checkoutUrl: normalizeAddress(record.checkoutUrl || record.checkout_url),
    paymentDeadline: dateOf(record.paymentDeadline || record.payment_deadline),
    nfe:
      record.nfeNumero || record.nfeUrlDanfe
        ? {
            numero: record.nfeNumero || null,
            chaveAcesso: textOf(record.nfeChaveAcesso),
            danfeUrl: textOf(record.nfeUrlDanfe),
          }
        : null,
  }) as unknown as PortalOrder;

/**
 * Each text fills in for the other: with only descricao "Troca" both are "Troca", and with two
 * texts each keeps its own.
 */
const notes = (record: Raw) => ({
  observacao: textOf(record.observacao, record.descricao),
  descricao: textOf(record.descricao, record.observacao),
});

/**
 * Must spread notes after the record, as with common. dataEntrega is not named in the return type
 * and is reached through the open index of Raw, so the compiler does not check its use.
 */
export const normalizeOrdemServico = (record: Raw) =>
  ({
    ...record,
    ...common(record),
    ...notes(record),
    dataEntrega: dateOf(record.dataEntrega || record.data_entrega),
  }) as unknown as Common & Pick<PortalOrder, "data" | "previsaoEntrega" | "vendedor">;

export interface PortalContract extends Common {
  checkoutUrl: string;
  validade: Date | null;
  prazoPagamento: Date | null;
  dataInicio: Date | null;
  numeroContrato: string;
  descricao: string;
  carteirinha: boolean;
  podeRenovar: boolean;
  renovacaoId: string;
  renovacaoDisponivelEm: Date | null;
  titular: string;
  fotoUrl: string;
  fotoStatus: string;
  fotoObservacao: string;
  planoId: string;
}

/**
 * Takes only amounts and lines from common; data, previsaoEntrega and vendedor therefore stay just
 * as the record has them, with no date conversion. The two flags ask for a literal true, so "true"
 * or 1 gives false. With ??, a podeRenovar of false stands even if pode_renovar is true. A missing
 * fotoStatus becomes the unspecified status, so pages can compare it without a check for empty.
 */
export function normalizeContrato(record: Raw): PortalContract {
  const { valor, valorTotal, itens, items } = common(record);
  return {
    ...record,
    ...notes(record),
    valor,
    valorTotal,
    itens,
    items,
    dataInicio: dateOf(record.dataInicio || record.data_inicio),
    dataFim: dateOf(record.dataFim || record.data_fim),
    validade: dateOf(record.validade),
    prazoPagamento: dateOf(record.prazoPagamento || record.prazo_pagamento),
    numeroContrato: textOf(record.numeroContrato, record.numero_contrato),
    titular: textOf(record.titular),
    carteirinha: record.carteirinha === true,
    checkoutUrl: normalizeAddress(record.checkoutUrl || record.checkout_url),
    renovacaoId: textOf(record.renovacaoId, record.renovacao_id),
    podeRenovar: (record.podeRenovar ?? record.pode_renovar) === true,
    renovacaoDisponivelEm: dateOf(record.renovacaoDisponivelEm || record.renovacao_disponivel_em),
    fotoUrl: normalizeAddress(record.fotoUrl || record.foto_url),
    fotoStatus: textOf(record.fotoStatus, record.foto_status) || "FILE_APPROVAL_STATUS_UNSPECIFIED",
    fotoObservacao: textOf(record.fotoObservacao, record.foto_observacao),
    planoId: textOf(record.planoId, record.plano_id),
  } as unknown as PortalContract;
}

/**
 * Feeds both the profile type and the loop in normalizePerfil; a key added here appears in both.
 */
const addressKeys = ["cep", "logradouro", "numero", "complemento", "bairro", "cidade", "uf"] as const;

export interface PortalProfile extends Raw, Record<(typeof addressKeys)[number], string> {
  nome: string;
  email: string;
  telefone: string;
  cpfCnpj: string;
  personId: string;
  orgId: string;
}

/**
 * The defaults cover undefined alone; a null address is caught by the optional access in the loop.
 * The address is spread last, so its keys replace fields of the same name on the user, and a
 * missing part becomes "" and not undefined.
 */
export function normalizePerfil({ user = {}, address = {} }: { user?: Raw; address?: Raw }): PortalProfile {
  return {
    ...user,
    nome: textOf(user.name),
    email: textOf(user.email),
    telefone: textOf(user.phone),
    cpfCnpj: textOf(user.cpfCnpj),
    personId: textOf(user.personId),
    orgId: textOf(user.orgId),
    ...(Object.fromEntries(addressKeys.map((key) => [key, textOf(address?.[key])])) as Record<
      (typeof addressKeys)[number],
      string
    >),
  };
}

export interface PortalTitle extends Raw {
  id: string;
  descricao: string;
  vencimento: Date | null;
  valor: number;
  divida: number;
  vencida: boolean;
}

/**
 * Only the due date is converted; amounts, divida and vencida pass through as they were sent.
 */
export const normalizeTitulo = (title: Raw): PortalTitle =>
  ({ ...title, vencimento: dateOf(title.vencimento) }) as PortalTitle;

interface PortalReceipt extends Raw {
  id: string;
  descricao: string;
  dataRecebimento: Date | null;
  valorRecebido: number;
}

/**
 * A received amount of 0 is kept, since ?? moves on to the other spelling only for null or
 * undefined.
 */
export const normalizeRecebimento = (receipt: Raw): PortalReceipt =>
  ({
    ...receipt,
    vencimento: dateOf(receipt.vencimento),
    dataRecebimento: dateOf(receipt.dataRecebimento || receipt.data_recebimento),
    valorRecebido: receipt.valorRecebido ?? receipt.valor_recebido ?? 0,
    origemId: textOf(receipt.origemId, receipt.origem_id),
  }) as unknown as PortalReceipt;

export interface PortalFueling extends Raw {
  /** Id of the order. */
  id: string;
  data: Date | null;
  litros: number;
  valor: number;
}

/**
 * The id of the fueling itself is overwritten by pedidoId, so what a page opens with id is the
 * order.
 */
export const normalizeAbastecimento = (fueling: Raw): PortalFueling =>
  ({ ...fueling, id: fueling.pedidoId, data: dateOf(fueling.data) }) as PortalFueling;

/**
 * Builds a new object instead of spreading, so other fields of the answer are dropped.
 * dataConfirmacao is passed on as sent and is not turned into a Date.
 */
export const normalizeConfirmacao = (answer: Raw) => ({
  numero: answer.numero as number,
  tipo: answer.tipo as string,
  dataConfirmacao: answer.dataConfirmacao || answer.data_confirmacao || null,
  confirmadoPor: textOf(answer.confirmadoPor, answer.confirmado_por),
  jaConfirmado: Boolean(answer.jaConfirmado ?? answer.ja_confirmado ?? false),
});

/**
 * The name that pages read on the left, the key in the answer on the right. PortalSummary takes
 * its number fields from the left side, so a new counter needs only a line here.
 */
const counters = {
  pedidosTotal: "totalPedidos",
  pedidosAbertos: "totalPedidosAbertos",
  osTotal: "totalOs",
  osAbertas: "totalOsAbertas",
  contratosTotal: "totalContratos",
  contratosAtivos: "totalContratosAtivos",
  financeiroAberto: "totalFinanceiroAberto",
  financeiroVencido: "totalFinanceiroVencido",
} as const;

export interface PortalSummary extends Raw, Record<keyof typeof counters, number> {
  pedidosRecentes: PortalOrder[];
  contasVencidas: PortalTitle[];
  /** Documents that can be paid now. */
  aPagar: (Raw & { id: string; checkoutUrl: string })[];
}

/**
 * A counter that is missing becomes 0: an answer with only totalPedidos 7 gives pedidosTotal 7 and
 * the others 0. The lists run through the same normalizers as the full pages, and a list that is
 * absent becomes empty.
 */
export const normalizeResumo = (answer: Raw): PortalSummary => ({
  ...answer,
  ...(Object.fromEntries(Object.entries(counters).map(([name, key]) => [name, answer[key] || 0])) as Record<
    keyof typeof counters,
    number
  >),
  pedidosRecentes: listOf(answer.pedidosRecentes).map(normalizePedido),
  contasVencidas: listOf(answer.contasVencidas).map(normalizeTitulo),
  aPagar: listOf(answer.aPagar).map((due) => ({
    ...due,
    id: textOf(due.id),
    checkoutUrl: normalizeAddress(due.checkoutUrl),
  })),
});
