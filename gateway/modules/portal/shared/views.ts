/** Converts records for customers. The portal has messages of its own, so that costs, commissions and internal notes are never sent. */
import type { PortalSettingsJson } from "#schema/config/portal_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import type {
  PortalAddressJson,
  PortalCompanyJson,
  PortalContractJson,
  PortalItemJson,
  PortalOrderJson,
  PortalPersonJson,
  PortalReceiptJson,
  PortalTitleJson,
  PublicRequestViewJson,
} from "#schema/portal/portal_pb.js";
import type { PortalUserJson } from "#schema/portal/users_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { isForeign } from "../../../../src/core/money/currencies.ts";
import { startOf } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents } from "../../../../src/core/money/money.ts";
import { cycleView } from "../../../../src/modules/contracts/shared/cycles.ts";
import { CARD, cardFacts, photoOf } from "../../../../src/modules/membershipcards/shared/cards.ts";
import { objectOf } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { customerNotes } from "../../../../src/modules/orders/shared/customerNotes.ts";
import { isCompany } from "../../../../src/modules/people/shared/stateRegistration.ts";
import type { Context } from "../../../core/context.ts";
import { brandOf } from "../../identity/shared/brand.ts";
import { offeredItems } from "../../orders/shared/offered.ts";
import { counterOn } from "../../integrations/shared/counters.ts";
import { checkoutPage } from "../../store/shared/checkoutPage.ts";
import { earlyOffer, inReais, isBooked, isPast, paidInReais, settled } from "../../titles/shared/debt.ts";

/**
 * Settings are copied field by field, so a new setting reaches the customer only when it is added
 * here. The app name and logo fall back to those of the organisation.
 */
export function companyView(context: Context, settings: PortalSettingsJson): PortalCompanyJson {
  const org = context.orgs.get(context.orgId);
  const name = org.orgCodinome || org.name2 || org.name;
  return {
    orgId: context.orgId,
    name,
    appName: settings.brandingAppName || name,
    logoUrl: settings.brandingLogoUrl || org.logoLink,
    phone: org.telefone,
    primaryColor: settings.brandingPrimaryColor,
    secondaryColor: settings.brandingSecondaryColor,
    titleBarBackgroundColor: settings.titleBarBackgroundColor,
    titleBarTextColor: settings.titleBarTextColor,
    loginMessage: settings.loginMessage,
    allowSelfRegistration: settings.allowSelfRegistration,
    hidePlatformBrand: settings.hidePlatformBrand,
    installMode: settings.installMode,
    socialLinks: settings.socialLinks,
    googleAnalyticsId: counterOn(context, settings.googleAnalyticsId),
    platformName: brandOf(context, org)?.systemName || "Orbiva",
  };
}

/** Of a company's contacts, the one who signs in: the others are not hers to change. The staff may have given the access to none of them. */
export const ownContact = (person: PersonJson, email = "") =>
  person.contacts?.find((contact) => contact.email?.trim().toLowerCase() === email) ??
  (isCompany(person) ? undefined : person.contacts?.[0]);

/**
 * The person's name and document number win over the account's copies, but the e-mail is the
 * account's. Without a person there is no phone. A company whose contacts lack this e-mail gives
 * none either, while an individual falls back to the first contact.
 */
export function personView(
  context: Context,
  { id, personId, name, email, cpfCnpj }: PortalUserJson,
  person?: PersonJson,
): PortalPersonJson {
  return {
    id,
    personId,
    name: person?.name || name,
    email,
    cpfCnpj: person?.cpfCnpj || cpfCnpj,
    phone: person && ownContact(person, email)?.phone,
    orgId: context.orgId,
  };
}

/**
 * Shows only the first address, the one a profile update changes. With no address, the fields are
 * undefined.
 */
export function addressView({ address = [] }: PersonJson): PortalAddressJson {
  const {
    zipCode: cep,
    address: logradouro,
    number: numero,
    complement: complemento,
    neighborhood: bairro,
    city: cidade,
    state: uf,
  } = address[0] ?? {};
  return { cep, logradouro, numero, complemento, bairro, cidade, uf };
}

/**
 * Removes servico from each offered item before it goes to the customer.
 */
const itemsOf = (order: PedidoJson): PortalItemJson[] => offeredItems(order).map(({ servico: _, ...item }) => item);

/** Where a customer pays what is open, and where he goes on from there; empty where nothing is, or where the company takes no payments from afar. */
export function payAddress(context: Context, order: PedidoJson, back: "portal" | "convenios" = "portal"): string {
  // Both conditions must hold: a closed or cancelled order gets no address even if it still has a
  // debt, and neither does a pending one that is fully paid. The debt is compared in cents.
  const address = order.situacao === "PENDENTE" && toCents(order.divida) > 0 ? checkoutPage(context, order) : "";
  // Under the address at which the customer is.
  return address && `${new URL(address).pathname}?volta=${back}`;
}

/**
 * Names each field that may leave, so a new field of the order stays internal until it is added
 * here. The total is sent twice, as valor and as valorTotal.
 */
export function orderView(context: Context, order: PedidoJson): PortalOrderJson {
  const {
    id,
    tipo,
    numero,
    situacao,
    createdAt,
    previsaoEntrega,
    dataHoraEntrega,
    vendedor,
    valorTotal,
    valorTotalPago,
    valorNotas,
    valorAbatido,
    divida,
    pagamentos = [],
  } = order;
  // The invoice's number, key and link are sent only once it is authorised.
  const hasNote = order.nfeSituacao === "AUTORIZADA";
  // Only payments in the state EFETIVADO are listed. The observation joins the reported defect and
  // the customer notes with a line break, and skips whichever is empty. The payment deadline is
  // given only while the order is pending.
  return {
    id,
    tipo,
    numero,
    situacao,
    data: createdAt,
    previsaoEntrega,
    dataEntrega: dataHoraEntrega,
    vendedor: vendedor?.nome,
    valor: valorTotal,
    valorTotal,
    valorPago: valorTotalPago,
    valorNotas,
    valorAbatido,
    divida,
    items: itemsOf(order),
    pagamentos: pagamentos
      .filter((payment) => payment.situacao === "EFETIVADO")
      .map(({ formaPagamentoNome, valorPago, createdAt: data }) => ({
        forma: formaPagamentoNome,
        valor: valorPago,
        data,
      })),
    checkoutUrl: payAddress(context, order),
    ...(hasNote && { nfeNumero: order.nfeNumero, nfeChaveAcesso: order.nfeChave, nfeUrlDanfe: order.nfeUrlDanfe }),
    observacao: [order.os?.defeitoReclamado, customerNotes(order)].filter(Boolean).join("\n"),
    etapa: order.acompanhamento?.name,
    objeto: objectOf(order.os),
    recebimentoConfirmadoEm: order.confirmationReceipt?.dateTime,
    ...(situacao === "PENDENTE" && { paymentDeadline: order.transactionsOnline?.paymentLinkExpirationDate }),
  };
}

/**
 * An empty day becomes undefined, so that the field is left out and startOf gets only real days.
 */
const momentOf = (day: Day | ""): string | undefined => (day ? startOf(day) : undefined);

/** A membership card: a contract with a photo, which the customer can renew. */
function cardView(card: PedidoJson): PortalContractJson {
  // Whether the card can be renewed, and from when, is decided by cardFacts; here the day is only
  // turned into a moment. A card without a photo leaves the three photo fields undefined.
  const { podeRenovar, renovacaoDisponivelEm } = cardFacts(card);
  const photo = photoOf(card);
  return {
    carteirinha: true,
    podeRenovar,
    renovacaoDisponivelEm: momentOf(renovacaoDisponivelEm),
    fotoUrl: photo?.link,
    fotoStatus: photo?.approvalStatus,
    fotoObservacao: photo?.approvalNote,
  };
}

/**
 * Serves both ordinary contracts and membership cards, which are orders of the type CARD.
 */
export function contractView(context: Context, order: PedidoJson): PortalContractJson {
  const { id, numero, situacao, valorTotal, valorNotas, divida, contract = {}, pessoa, servicos = [] } = order;
  const isCard = order.tipo === CARD;
  // Validity, payment term and renewal come from the card's own rules or from the contract's
  // cycle. Both give the same three names, so the rest of the view need not tell them apart.
  const { validade, prazoPagamento, renovacaoId } = isCard ? cardFacts(order) : cycleView(order);
  // A contract without a status is shown as active, and one without a start date starts when the
  // order was created. The description joins the service names, as in "Plano A, Plano B". The
  // card's own fields are added last, for cards only.
  return {
    id,
    numero,
    numeroContrato: contract.number,
    titular: pessoa?.nome,
    situacao,
    status: contract.status ?? "CONTRACT_STATUS_ACTIVE",
    dataInicio: contract.startDate ?? order.createdAt,
    validade: momentOf(validade),
    prazoPagamento: momentOf(prazoPagamento),
    valor: valorTotal,
    valorTotal,
    valorNotas,
    divida,
    descricao: servicos.map(({ servicoNome }) => servicoNome).join(", "),
    items: itemsOf(order),
    checkoutUrl: payAddress(context, order),
    renovacaoId,
    ...(isCard && cardView(order)),
  };
}

/** The part of a request that a visitor without an account may see. */
export const publicView = (context: Context, order: PedidoJson): PublicRequestViewJson => ({
  id: order.id,
  numero: order.numero,
  valorTotal: order.valorTotal,
  checkoutUrl: payAddress(context, order, "convenios"),
  carteirinha: order.tipo === CARD,
  paymentDeadline: order.transactionsOnline?.paymentLinkExpirationDate,
});

/**
 * Debt, state and boleto come from the settled title, while the currency and the early offer are
 * read from the title as it was passed in.
 */
export function titleView(title: ContasJson): PortalTitleJson {
  const {
    id,
    numero,
    descricao,
    parcela,
    vencimento,
    valor,
    divida,
    situacao,
    boletoLinhaDigitavel,
    boletoVencimento,
  } = settled(title);
  // For a foreign currency the description also gets the debt in that currency, because valor and
  // divida below are converted to reais.
  const isExchanged = isForeign(title.tipoMoeda);
  // Without an early offer both discount fields are absent. With one, the customer sees until when
  // it holds and what she pays afterwards, converted from cents and then to reais.
  const offer = earlyOffer(title);
  // A boleto that is past its due date no longer has the right amount.
  const hasBoleto = Boolean(boletoVencimento) && !isPast(boletoVencimento!);
  // A title without a due date is never marked overdue. The boleto's own due date decides on its
  // line and can differ from the title's: the line is blank when that date is missing or past.
  return {
    id,
    numero,
    // Show the amount in reais, in which customers pay.
    descricao: isExchanged ? `${descricao} (${formataDinheiro(divida, title.tipoMoeda)})` : descricao,
    parcela,
    vencimento,
    valor: inReais(title, valor ?? 0),
    divida: inReais(title, divida ?? 0),
    situacao,
    vencida: Boolean(vencimento) && isPast(vencimento!),
    boletoLinhaDigitavel: hasBoleto ? boletoLinhaDigitavel : "",
    ...(offer && { descontoAte: startOf(offer.until), valorDepois: inReais(title, fromCents(offer.later)) }),
  };
}

export function receiptView(title: ContasJson): PortalReceiptJson {
  const { id, numero, descricao, parcela, vencimento, valor, situacao, origemId, pagamentos = [] } = title;
  // The amount received and the date both rest on the booked payments alone, so that they describe
  // the same set.
  const booked = pagamentos.filter(isBooked);
  // Finds the latest payment by comparing the timestamps as text, which needs them all in one
  // sortable format. The search starts from an empty string, which also stands in for a payment
  // without a time, so with no dated payment the date is left undefined.
  const last = booked.reduce((latest, { dataHora = "" }) => (dataHora > latest ? dataHora : latest), "");
  // Each payment is converted to reais by itself before the sum, and valor is the title's full
  // amount, not what was received.
  return {
    id,
    numero,
    descricao,
    parcela,
    vencimento,
    valor: inReais(title, valor ?? 0),
    situacao,
    origemId,
    valorRecebido: sum(booked.map((payment) => paidInReais(title, payment))),
    dataRecebimento: last || undefined,
  };
}
