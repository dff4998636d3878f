/** The documents that a billing plan charges, and how their customers are reached. */
import { BillingPlanSchema, type BillingPlanJson, type CanalJson } from "#schema/billingplan/billingplan_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { countsFromDue } from "../../../src/modules/orders/shared/billingDays.ts";
import { billedAddress } from "../../../src/modules/people/shared/billedAddress.ts";
import { canCarryBoleto } from "../../../src/modules/titles/shared/kinds.ts";
import type { Context } from "../../core/context.ts";
import { takenOver } from "../contracts/shared/merged.ts";
import { CREDIT } from "../titles/shared/owedBack.ts";
import { PAID_TWICE } from "../titles/shared/paidTwice.ts";
import { titles } from "../titles/shared/titles.ts";
import { INVOICE } from "../titles/shared/gather.ts";
import { orders } from "./shared/orders.ts";
import { addressNow } from "../people/shared/contacts.ts";

export interface Billable {
  id: string;
  numero: number;
  pessoaId: string;
  nome: string;
  vendedorId: string;
  valor: number;
  /** The due date, or for documents without one the day on which they were made. */
  date: Day;
  email: string;
  phone: string;
  /** An invoice to a seller, which covers documents of his customers. */
  isInvoice?: true;
  /** What is owed of a document whose invoice to the seller was cancelled. */
  isTitle?: true;
}

export const TITLES = "contareceber";
export const typeOf = ({ tipoDocumento }: BillingPlanJson): string => tipoDocumento || CONTRACT;

/** The plan's unpaid invoices to sellers, of which it sends reminders on its further days. */
const openInvoices = (context: Context, plan: BillingPlanJson): ContasJson[] =>
  plan.id
    ? titles(context).list({ match: { tipo: "rec", situacao: "PENDENTE", origem: INVOICE, origemId: plan.id } })
    : [];

/** What sellers still owe of documents whose invoice by this plan was cancelled: the next one takes them again. */
function* setFree(context: Context, plan: BillingPlanJson): Generator<Billable> {
  const match = { tipo: "rec", situacao: "CANCELADO", origem: INVOICE, origemId: plan.id };
  const cancelled = plan.id ? titles(context).list({ match }) : [];
  // Several invoices may have gathered the same document, one after the other.
  const sellers = new Map(
    cancelled.flatMap(({ reuniuIds = [], pessoaId = "" }) => reuniuIds.map((id) => [id, pessoaId])),
  );
  for (const [id, vendedorId] of sellers) {
    const found = fromTitle(context, titles(context).find(id) ?? {});
    if (found?.pessoaId === vendedorId) yield { ...found, vendedorId, isTitle: true };
  }
}

/** Whether the plan that made this invoice also sends its reminders; then no other plan charges it. */
function isReminded(context: Context, { origem, origemId = "" }: ContasJson): boolean {
  const plan = origem === INVOICE ? context.records(BillingPlanSchema).find(origemId) : undefined;
  return Boolean(plan && plan.situacao !== "SITUACAO_INATIVO" && plan.agenda !== "AGENDA_DIA_DO_MES");
}

/** A title as a billable document; nothing if there is nothing to charge. */
function fromTitle(context: Context, title: ContasJson): Billable | undefined {
  const {
    id = "",
    numero = 0,
    pessoaId = "",
    pessoaNome: nome = "",
    vendedorId = "",
    tipo,
    situacao,
    divida,
    valor,
    vencimento,
  } = title;
  if (tipo !== "rec" || situacao !== "PENDENTE" || !canCarryBoleto(title) || !vencimento || isReminded(context, title))
    return undefined;
  return {
    id,
    numero,
    pessoaId,
    nome,
    vendedorId,
    valor: Number(divida ?? valor ?? 0),
    date: dayOf(vencimento),
    email: "",
    phone: "",
  };
}

function fromOrder({
  id = "",
  numero = 0,
  tipo,
  situacao,
  pessoa = {},
  vendedor,
  divida,
  contract,
  createdAt,
}: PedidoJson): Billable | undefined {
  // Who has left still owes the months that had begun; those that had not were cancelled with the contract.
  const isSuspended = contract?.status === "CONTRACT_STATUS_SUSPENDED";
  if (situacao !== "PENDENTE" || !divida || contract?.courtesy || isSuspended) return undefined;
  const date = dayOf((tipo === CONTRACT && (contract?.dueDate ?? contract?.recurrenceDueDate)) || createdAt!);
  return {
    id,
    numero,
    pessoaId: pessoa.id ?? "",
    nome: pessoa.nome ?? "",
    vendedorId: vendedor?.id ?? "",
    valor: divida,
    date,
    email: pessoa.email ?? "",
    phone: pessoa.telefone ?? "",
  };
}

/** The current state of the document; nothing if it was paid or cancelled meanwhile. */
export function stillOpen(context: Context, plan: BillingPlanJson, document: Billable): Billable | undefined {
  if (document.isInvoice) return titles(context).find(document.id)?.situacao === "PENDENTE" ? document : undefined;
  if (typeOf(plan) !== TITLES && !document.isTitle) return fromOrder(orders(context).find(document.id) ?? {});
  const title = fromTitle(context, titles(context).find(document.id) ?? {});
  return title && { ...title, ...(document.isTitle && { vendedorId: title.pessoaId, isTitle: true }) };
}

/** All open documents of the plan's kind. */
export function* openDocuments(context: Context, plan: BillingPlanJson): Generator<Billable> {
  const tipo = typeOf(plan);
  if (plan.tipoGrupo === "TIPO_GRUPO_VENDEDOR") {
    for (const {
      id = "",
      numero = 0,
      pessoaId = "",
      pessoaNome: nome = "",
      divida,
      valor,
      vencimento,
      createdAt,
    } of openInvoices(context, plan)) {
      const date = dayOf((countsFromDue(tipo) && vencimento) || createdAt!);
      yield {
        id,
        numero,
        pessoaId,
        nome,
        vendedorId: pessoaId,
        valor: Number(divida ?? valor ?? 0),
        date,
        email: "",
        phone: "",
        isInvoice: true,
      };
    }
    if (tipo !== TITLES) yield* setFree(context, plan);
  }
  if (tipo === TITLES) {
    // Leave out credits with suppliers, which are settled in another way.
    const conditions = [CREDIT, PAID_TWICE].map((value) => ({ fieldName: "origem", value, not: true }));
    for (const title of titles(context).iterate({ match: { tipo: "rec", situacao: "PENDENTE" }, conditions })) {
      const found = fromTitle(context, title);
      if (found) yield found;
    }
    return;
  }
  const merged = tipo === CONTRACT ? takenOver(context) : undefined;
  for (const order of orders(context).iterate({ match: { tipo, situacao: "PENDENTE" } })) {
    const found = merged?.has(order.id!) ? undefined : fromOrder(order);
    if (found) yield found;
  }
}

/** Who pays the document: the customer, or for plans with sellers the seller. */
export const payerOf = ({ tipoGrupo }: BillingPlanJson, document: Billable): string =>
  tipoGrupo === "TIPO_GRUPO_VENDEDOR" ? document.vendedorId : document.pessoaId;

/** How specific the plan is for the document: 3 for one person, 2 for a group, 1 for all, 0 if it does not apply. */
export function claim(context: Context, plan: BillingPlanJson, document: Billable): number {
  const payer = payerOf(plan, document);
  if (plan.tipoGrupo === "TIPO_GRUPO_VENDEDOR" && !payer) return 0;
  if (plan.grupoId) return payer && context.records(PersonSchema).find(payer)?.grupoId === plan.grupoId ? 2 : 0;
  if (plan.pessoaId) return payer === plan.pessoaId ? 3 : 0;
  return 1;
}

export const channelsOf = ({ canais = [] }: BillingPlanJson): CanalJson[] => {
  const chosen = canais.filter((canal) => canal !== "CANAL_UNSPECIFIED");
  return chosen.length ? chosen : ["CANAL_EMAIL"];
};

/** The plan's addresses on one channel, without duplicates. */
export function addressesOf(context: Context, plan: BillingPlanJson, document: Billable, canal: CanalJson): string[] {
  const payer = payerOf(plan, document);
  const contacts = ((payer && context.records(PersonSchema).find(payer)) as PersonJson | undefined)?.contacts ?? [];
  const isMail = canal === "CANAL_EMAIL";
  const known = (list: typeof contacts) => list.map(({ email, phone }) => (isMail ? email : phone) ?? "");
  const member = isMail ? "email" : "phone";
  const isReseller = plan.tipoGrupo === "TIPO_GRUPO_VENDEDOR";
  const noted = isReseller ? "" : document[member];
  // A debt names no address: it goes where the person gets boletos.
  const own = addressNow(context, payer, member, noted) || billedAddress(contacts, member);
  const wanted = {
    DESTINATARIO_TODOS_CONTATOS: [own, ...known(contacts)],
    DESTINATARIO_CONTATOS_COBRANCA: known(contacts.filter(({ receivesBilling }) => receivesBilling)),
  }[plan.destinatario as string] ?? [own];
  return [...new Set(wanted.map((address) => address.trim()).filter(Boolean))];
}
