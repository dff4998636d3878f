/** What a collection plan can be, for its form, its list and the upcoming charges. */
import type { BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";

/**
 * Values are strings for schema codes and numbers for days and hours. Lookups compare strictly, so
 * the type must match the plan's field.
 */
export interface PlanOption {
  text: string;
  value: string | number;
  descricao?: string;
}

export const situacaoOpcoes: PlanOption[] = [
  { text: "Ativo", value: "SITUACAO_ATIVO" },
  { text: "Inativo", value: "SITUACAO_INATIVO" },
];
/**
 * These values must agree with the origins that BillingService recognises.
 */
export const tipoDocumentoOpcoes: PlanOption[] = [
  { text: "Contrato", value: "TIPO_CONTRACT" },
  { text: "Pedido", value: "ped" },
  { text: "Ordem de Serviço", value: "os" },
  { text: "Locação", value: "TIPO_RENT_CAR" },
  { text: "Conta a Receber", value: "contareceber" },
];
export const tipoGrupoOpcoes: PlanOption[] = [
  { text: "Cliente", value: "TIPO_GRUPO_CLIENTE", descricao: "A cobrança vai para o cliente do documento." },
  {
    text: "Vendedor",
    value: "TIPO_GRUPO_VENDEDOR",
    descricao: "Revenda: os pendentes viram uma fatura só em nome do vendedor.",
  },
];
export const destinatarioOpcoes: PlanOption[] = [
  {
    text: "Contato do documento",
    value: "DESTINATARIO_DOCUMENTO",
    descricao: "O e-mail e o telefone informados no documento.",
  },
  {
    text: "Todos os contatos",
    value: "DESTINATARIO_TODOS_CONTATOS",
    descricao: "O contato do documento e todos os do cadastro do cliente.",
  },
  {
    text: "Contatos de cobrança",
    value: "DESTINATARIO_CONTATOS_COBRANCA",
    descricao: 'Só os contatos marcados com "Recebe cobrança" no cadastro do cliente.',
  },
];
export const agendaOpcoes: PlanOption[] = [
  {
    text: "Prazo por documento",
    value: "AGENDA_RELATIVA",
    descricao: "Cada documento segue o próprio calendário de cobranças.",
  },
  {
    text: "Dias fixos do mês",
    value: "AGENDA_DIA_DO_MES",
    descricao: "Fecha o ciclo e cobra os pendentes de cada cliente juntos.",
  },
];
/**
 * Days 1 to 30 stand for themselves, while 31 means the last day of the month, so no option reads
 * "31".
 */
export const diasDoMesOpcoes: PlanOption[] = [
  ...Array.from({ length: 30 }, (_, index) => ({ text: String(index + 1), value: index + 1 })),
  { text: "Último dia", value: 31 },
];
/**
 * Seventeen full hours: index 0 gives "06:00" and index 16 gives "22:00". The default hour of a
 * new plan, 10, is index 4.
 */
export const horasOpcoes: PlanOption[] = Array.from({ length: 17 }, (_, index) => ({
  text: `${String(index + 6).padStart(2, "0")}:00`,
  value: index + 6,
}));

/**
 * Empty values give an empty text, but 0 does not count as empty. A value without an option is
 * shown as it is: the number 10 among the hours gives "10:00", the string "10" stays "10".
 */
export const textoOpcao = (options: readonly PlanOption[], value: unknown): string =>
  value === undefined || value === null || value === ""
    ? ""
    : (options.find((option) => option.value === value)?.text ?? String(value));

/**
 * Any other code, CANAL_EMAIL included, reads "e-mail".
 */
export const nomeCanal = (canal: string): string =>
  ({ CANAL_WHATSAPP: "WhatsApp", CANAL_SMS: "SMS" })[canal] ?? "e-mail";
/**
 * A plan without channels counts as one that sends by e-mail, the same default as in getModel. A
 * filled list is returned itself, not a copy, so callers should not change it.
 */
export const canaisDe = ({ canais = [] }: BillingPlanJson): string[] => (canais.length ? canais : ["CANAL_EMAIL"]);
