/** Sends documents and payment links to customers. Their history records what was sent. */
import type { ChannelJson, MessageJson } from "#schema/apps/message/message_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { sum } from "../../../src/core/money/money.ts";
import { namesContact } from "../../../src/modules/messages/shared/variables.ts";
import {
  documentLabel,
  documentType,
  knownNumber,
  voidText,
} from "../../../src/modules/orders/shared/documentTypes.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { defineEvent } from "../../core/notifications.ts";
import { calledName } from "../../core/outbox.ts";
import { publicAddress } from "../../core/pages.ts";
import { inPortions } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { approvedBy, chargeTemplate, dueBy, templateNow, wordsBy } from "../messages/shared/chosenTemplate.ts";
import {
  attachedTo,
  claimAction,
  demandNotJustSent,
  jointLink,
  nextChargeId,
  recordCharge,
  thoseToCharge,
} from "../billing/shared/charges.ts";
import { signed } from "../messages/shared/sentBefore.ts";
import { noteWritten } from "../messages/shared/writtenToMany.ts";
import { channelNamed, hasAccount, send, sendInTurn, whatsAppOf } from "../messages/shared/sending.ts";
import { demandOwnAddress } from "../people/shared/contacts.ts";
import { putRight } from "../people/shared/corrections.ts";
import { checkoutAddress, checkoutPage } from "../store/shared/checkoutPage.ts";
import { creditBeside } from "../titles/shared/creditLetters.ts";
import { capital } from "../titles/shared/titles.ts";
import { documentToken } from "./links.ts";
import { tellSeller } from "./seller.ts";
import { versionOf } from "./shared/offered.ts";
import { changeOrder, readOrder, withEvent } from "./shared/orders.ts";
import { withServiceFee } from "./shared/serviceFee.ts";

/** What the customer opens; a cart of the online store waits to be paid. */
export const documentLink = (context: Context, order: PedidoJson): string =>
  order.tipo === "cart" && order.situacao === "PENDENTE"
    ? checkoutAddress(context, order.id)
    : publicAddress(`/documento/${documentToken(context, order)}`);

/** The agreed due date; most documents have none. */
const dueDateOf = ({ transactionsOnline, contract }: PedidoJson): string | undefined =>
  transactionsOnline?.preferredDueDate || contract?.dueDate || undefined;

/** Variables for message templates. */
function variablesOf(context: Context, order: PedidoJson, link = documentLink(context, order)): Record<string, string> {
  const org = context.orgs.find(context.orgId);
  // A delivery date counts before a description of it.
  const delivery = order.previsaoEntrega
    ? formatDatetime(order.previsaoEntrega, "DD/MM/YYYY")
    : order.previsaoEntregaDescricao || "a combinar";
  return {
    "cliente.nome": (order.pessoa?.id ? order.pessoa.nome : calledName(order.pessoa?.nome)) ?? "",
    "empresa.nome": companyName(org),
    "empresa.telefone": org?.telefone ?? "",
    "pedido.documento": documentType(order.tipo).nome,
    "pedido.numero": knownNumber(order),
    "pedido.valor": formataDinheiro(order.valorTotal),
    "pedido.link": link,
    "pedido.prazo": delivery,
    "pedido.validade": order.validade ? formatDatetime(order.validade, "DD/MM/YYYY") : "",
    "cobranca.valor": formataDinheiro(order.divida),
    "cobranca.vencimento": formatDatetime(dueBy(dueDateOf(order) ?? new Date().toISOString()), "DD/MM/YYYY"),
    "cobranca.link": link,
  };
}

interface Parcel {
  order: PedidoJson;
  channel: ChannelJson;
  to: string;
  /** Missing for charges, whose template depends on the due date. */
  eventType?: string;
  dueDate?: string;
  templateId?: string;
  /** Name of the approved template at Meta. */
  templateName?: string;
  templateLanguage?: string;
  integrationId?: string;
  link?: string;
  /** Id of the charge. */
  billingId?: string;
  /** Variables that replace those of the document. */
  values?: Record<string, string>;
}

/** Sends a message. If the company has no account for the channel, answers the text, for sending it with the user's own app. */
export const dispatch = async (context: Context, parcel: Parcel): Promise<string> => deliver(context, parcel).text;

const untold = defineEvent({
  key: "vendas.aviso_nao_enviado",
  name: "Aviso ao cliente não enviado",
  description: "Um aviso automático de um documento seu não saiu pela conta de envio da empresa",
  group: "vendas",
});

/** Nobody looks into the history for what should have gone by itself, such as while the company's phone was away. */
function tellUntold(context: Context, { order, channel }: Parcel, problem: string): void {
  const accounts = context.records(IntegrationSchema).list();
  // Who has never connected WhatsApp reads where he sets up the notice that it does not go out.
  if (channel !== "CHANNEL_EMAIL" && !accounts.some((one) => one.channel?.startsWith("CHANNEL_WHATSAPP"))) return;
  const title = `${documentLabel(order)}: o aviso${order.pessoa?.nome ? ` para ${order.pessoa.nome}` : ""} não saiu`;
  const body = capital(problem);
  const tellOf = () => ({ title: "Avisos automáticos a clientes não saíram", body });
  tellSeller(context, order, { event: untold, title, body, together: { count: 1, tellOf, actionUrl: "/pedidos" } });
}

/** Sends a message that nobody waits for: answers why it has not gone, or "". */
export async function trySending(
  context: Context,
  parcel: Parcel,
  withoutAccount = "nenhuma conta de envio está conectada",
): Promise<string> {
  const attempt = async () => {
    try {
      return (await dispatch(context, parcel)) && withoutAccount;
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      return failure.message;
    }
  };
  const problem = await attempt();
  if (problem && !context.caller.user) tellUntold(context, parcel, problem);
  return problem;
}

/** Whether the customer reads more than what was sold: notes, or a number or an address in what somebody has typed elsewhere. */
function hasOwnWords(context: Context, order: PedidoJson): boolean {
  const { obs, os, produtos = [], servicos = [], previsaoEntregaDescricao } = order;
  const products = context.records(ProdutoSchema);
  const names = produtos.map((line) => line.nome?.replace(products.find(productIdOf(line))?.nome ?? "", ""));
  const typed = [previsaoEntregaDescricao, os?.defeitoReclamado, os?.modelo, ...names];
  const texts = [...typed, ...servicos.map(({ servicoNome }) => servicoNome)];
  return Boolean(obs?.trim()) || texts.some(namesContact);
}

/** Documents bring typed texts along: these, and what goes to others than their customer, count as written to people. */
function noteTyped(context: Context, order: PedidoJson, to: string): void {
  const { pessoa } = order;
  const person = context.records(PersonSchema).find(pessoa?.id ?? "");
  const own = person?.contacts?.flatMap(({ email = "", phone = "" }) => [email, phone]) ?? [];
  if (context.caller.user && (hasOwnWords(context, order) || !own.includes(to))) noteWritten(context, [to]);
}

/** Sends the message: answers its id, or the text for the user's own app. */
function deliver(
  context: Context,
  {
    order,
    channel,
    to,
    eventType,
    dueDate,
    templateId,
    templateName,
    templateLanguage,
    integrationId,
    link,
    billingId,
    values: own,
  }: Parcel,
): { text: string; messageId?: string } {
  const choice = { channel, id: templateId, name: templateName, language: templateLanguage, integrationId };
  noteTyped(context, order, to);
  const template = eventType
    ? templateNow(context, { ...choice, eventType })
    : chargeTemplate(context, { ...choice, dueDate });
  const values = { ...variablesOf(context, order, link), ...own };
  const isMail = channel === "CHANNEL_EMAIL";
  const words = wordsBy(template, channel, values);
  // Meta accepts only the approved text, so nothing can be added to it.
  const mark = channel === "CHANNEL_WHATSAPP_OFFICIAL" ? "" : voidText(order.situacao);
  const content = mark ? `${isMail ? `<h1>${mark}</h1>` : `${mark}\n\n`}${words.content}` : words.content;
  const account = integrationId || template.integrationId;
  if (!isMail && !hasAccount(context, channel, account)) return { text: content };
  const title = [mark, words.title].filter(Boolean).join(": ");
  const leave = eventType ? send : sendInTurn;
  const notice: MessageJson = {
    channel,
    type: "MESSAGE_TYPE_NOTICE",
    participantIds: [to],
    title,
    content,
    integrationId: account,
    documentId: order.id,
    // Whoever has corrected the document sends it again at once.
    customFields: { ...approvedBy(template).customFields, version: versionOf(order) },
  };
  const [message] = leave(
    context,
    // Charges know their senders by their own register.
    [eventType ? signed(context, notice) : notice],
    () => (billingId ? claimAction(context, billingId) : undefined),
    billingId ? attachedTo(context) : undefined,
  );
  return { text: "", messageId: message!.id };
}

/** Payment page of the newest open charge. */
const openCharge = ({ transactionsOnline }: PedidoJson): string | undefined =>
  transactionsOnline?.links?.findLast(
    ({ status, expirationDate = "" }) => status === "ABERTO" && expirationDate > new Date().toISOString(),
  )?.url;

const sentEvents: Record<string, string> = {
  orc: "vendas.orcamento.enviado",
  os: "vendas.os.enviada",
  cart: "vendas.carrinho.enviado",
};
const sentEvent = ({ tipo = "" }: PedidoJson) => sentEvents[tipo] ?? "vendas.pedido.confirmado";

/** Nobody means to send the same again so soon: it is the second click of a double click, after a quick answer to the first. */
const SECOND_CLICK = 2000;
const wasJustSent = ({ events = [] }: PedidoJson, details: object, userId = ""): boolean =>
  events.some(
    (event) =>
      event.type === "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER" &&
      (event.userId ?? "") === userId &&
      Date.now() - Date.parse(event.createdAt!) < SECOND_CLICK &&
      Object.entries(details).every(([name, value]) => JSON.parse(event.details || "{}")[name] === value),
  );

const wayName = (canal: string) => (canal === "email" ? "e-mail" : "WhatsApp");

rule(PedidoService.method.sendByEmail, async (request, context) => {
  const {
    id = "",
    destEmail = "",
    whatsappNumero = "",
    eventType = "",
    messageTemplateId,
    emailIntegrationId,
    whatsappIntegrationId,
  } = request;
  const order = readOrder(context, id);
  if (!destEmail.trim() && !whatsappNumero.trim())
    throw invalid("Informe o e-mail ou o WhatsApp do cliente.", "destEmail");
  demandOwnAddress(context, order.pessoa ?? {}, "email", destEmail.trim());
  demandOwnAddress(context, order.pessoa ?? {}, "phone", whatsappNumero.trim());
  const event = eventType || sentEvent(order);
  const sent: { canal: string; destino: string; evento: string }[] = [];
  const refused: { canal: string; failure: Refusal }[] = [];
  /** Each way by itself: a colleague may have sent it by one of them alone. */
  async function attempt(canal: string, to: string, parcel: Pick<Parcel, "channel" | "templateId" | "integrationId">) {
    const details = { canal, destino: to, evento: event };
    if (!to || wasJustSent(order, details, context.caller.user?.id)) return "";
    try {
      const text = await dispatch(context, { order, to, eventType: event, ...parcel });
      sent.push(details);
      return text;
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      refused.push({ canal, failure });
      return "";
    }
  }
  await attempt("email", destEmail.trim(), {
    channel: "CHANNEL_EMAIL",
    templateId: messageTemplateId,
    integrationId: emailIntegrationId,
  });
  const whatsappWebMessage = await attempt("whatsapp", whatsappNumero.trim(), {
    channel: whatsAppOf(context, whatsappIntegrationId),
    // A template is for one channel: if an e-mail is sent too, it uses the chosen one.
    templateId: destEmail.trim() ? "" : messageTemplateId,
    integrationId: whatsappIntegrationId,
  });
  if (refused.length && !sent.length) throw refused[0]!.failure;
  changeOrder(
    context,
    id,
    (stored) =>
      sent.reduce(
        (result, details) =>
          withEvent(
            context,
            result,
            "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER",
            `Enviado para ${details.destino} por ${wayName(details.canal)}`,
            details,
          ),
        stored,
      ),
    { right: "consulta" },
  );
  const left = refused.map(({ canal, failure }) => `Por ${wayName(canal)}, não: ${failure.message}`);
  const result = ["Documento enviado.", ...left].join(" ");
  return { result, whatsappWebMessage, publicDownloadLink: documentLink(context, order) };
});

/** Variables of a message on several documents: their total, and the earliest due date. */
function jointValues(list: PedidoJson[]): Record<string, string> {
  const due = list.map(({ contract, createdAt }) => contract?.dueDate ?? createdAt!).sort()[0];
  return {
    "pedido.numero": [...new Set(list.map(knownNumber))].join(", "),
    "pedido.valor": formataDinheiro(sum(list.map(({ divida }) => divida))),
    "cobranca.vencimento": formatDatetime(dueBy(due!), "DD/MM/YYYY"),
  };
}

/** What is asked for, and the credit with which the customer can pay it. */
const askedText = (context: Context, list: PedidoJson[]): string =>
  formataDinheiro(sum(list.map(({ divida }) => divida))) +
  creditBeside(
    context,
    list.map(({ pessoa }) => pessoa?.id),
  );

interface Charged {
  billingId: string;
  messageId?: string;
  checkoutUrl?: string;
  paymentLink: string;
  to: string;
  channel: string;
}

/** Records a sent charge, both in the billing history and in that of the document. */
function charged(
  context: Context,
  order: PedidoJson,
  { billingId, messageId, checkoutUrl, paymentLink, to, channel }: Charged,
): PedidoJson {
  const { status } = recordCharge(context, {
    id: billingId,
    originType: order.tipo,
    originId: order.id,
    originNumber: String(order.numero ?? ""),
    channel,
    messageId,
    value: order.divida,
    dueDate: dueDateOf(order),
    paymentLink,
    contact: {
      id: order.pessoa?.id,
      name: order.pessoa?.nome?.slice(0, 80),
      documentNumber: order.pessoa?.cpfCnpj,
      ...(channel === "email" ? { email: to } : { phone: to }),
    },
  });
  const entry = {
    id: billingId,
    createdAt: new Date().toISOString(),
    channel,
    destination: to,
    status,
    value: order.divida,
    description: "Link de pagamento",
  };
  return changeOrder(context, order.id!, (stored) => {
    // A repeated charge replaces its failed entry.
    const history = [...(stored.billing?.history ?? []).filter(({ id }) => id !== billingId), entry];
    const page = checkoutUrl && { transactionsOnline: { ...stored.transactionsOnline, checkoutUrl } };
    return withEvent(
      context,
      { ...stored, ...page, billing: { history } },
      "PEDIDO_EVENT_TYPE_PAYMENT_LINK_SENT",
      `Cobrança de ${formataDinheiro(stored.divida)} enviada para ${to}`,
    );
  });
}

rule(PedidoService.method.sendPaymentLink, (request, context) => {
  const {
    ids = [],
    pedidos = [],
    email = "",
    messageTemplateId,
    emailIntegrationId,
    whatsappIntegrationId,
    smsIntegrationId,
  } = request;
  const name = request.channel || "email";
  const { whatsappTemplateName: templateName, whatsappTemplateLanguage: templateLanguage } = request;
  const channel = channelNamed(context, name, whatsappIntegrationId);
  if (!channel) throw invalid("Escolha e-mail, WhatsApp ou SMS.", "channel");
  const wanted = pedidos.length ? pedidos : ids.map((id): PedidoJson => ({ id }));
  if (!wanted.length) throw invalid("Escolha ao menos um documento.", "ids");
  const parcelFor = ({ id = "", pessoa }: PedidoJson) => {
    const order = withServiceFee(context, readOrder(context, id, "altera"));
    const customer = order.pessoa?.nome;
    const label = `${documentLabel(order)}${customer ? ` (${customer})` : ""}`;
    if (order.contract?.courtesy) throw new Refusal(409, "NADA_A_PAGAR", `${label} é cortesia e não é cobrado.`);
    if (order.situacao !== "PENDENTE" || !order.divida)
      throw new Refusal(409, "NADA_A_PAGAR", `${label} não tem valor a receber.`);
    const known = putRight(context, order.pessoa?.id, order.pessoa ?? {});
    const to =
      channel === "CHANNEL_EMAIL" ? email.trim() || pessoa?.email || known.email : pessoa?.telefone || known.telefone;
    if (!to) throw invalid(`O cliente de ${label} está sem ${channel === "CHANNEL_EMAIL" ? "e-mail" : "telefone"}.`);
    demandNotJustSent(context, id, to, label);
    return {
      order: {
        ...order,
        pessoa: {
          ...order.pessoa,
          // A charge names whose purchase it is, whoever gets it.
          ...(pessoa?.nome && !customer && { nome: pessoa.nome }),
          ...(pessoa?.id && { id: pessoa.id, cpfCnpj: pessoa.cpfCnpj }),
        },
      },
      to,
      asked: { id, pessoa },
    };
  };
  // Check all documents before the first message is sent.
  const { parcels, falhas } = thoseToCharge(wanted, parcelFor);
  const whatsappWeb: { numero: string; mensagem: string }[] = [];
  const sent: PedidoJson[] = [];
  let aviso = "";
  const integrationId =
    { CHANNEL_EMAIL: emailIntegrationId, CHANNEL_SMS: smsIntegrationId }[channel as string] ?? whatsappIntegrationId;
  const letters = request.together ? [parcels] : parcels.map((parcel) => [parcel]);
  const write = (letter: typeof parcels) => {
    const charges = letter.map(({ order }) => {
      const checkoutUrl = checkoutPage(context, order);
      return {
        order,
        billingId: nextChargeId(context, order.id),
        checkoutUrl,
        // Without online payment, the page says whom to ask.
        paymentLink: checkoutUrl || openCharge(order) || checkoutAddress(context, order.id),
      };
    });
    if (charges.some(({ order, checkoutUrl }) => !checkoutUrl && !openCharge(order)))
      aviso = "A empresa não tem pagamento online: diga ao cliente como pagar.";
    const [{ order: first, billingId: firstId, paymentLink }, to] = [charges[0]!, letter[0]!.to];
    const isJoint = charges.length > 1;
    const owing = charges.map(({ order }) => order);
    const { text, messageId } = deliver(context, {
      billingId: firstId,
      order: first,
      channel,
      to,
      dueDate: charges.flatMap(({ order }) => dueDateOf(order) ?? []).sort()[0],
      templateId: messageTemplateId,
      templateName,
      templateLanguage,
      integrationId,
      link: isJoint ? jointLink(context, firstId) : paymentLink,
      values: { ...(isJoint && jointValues(owing)), "cobranca.valor": askedText(context, owing) },
    });
    if (text) whatsappWeb.push({ numero: to, mensagem: text });
    for (const { order, ...charge } of charges)
      sent.push(charged(context, order, { ...charge, messageId, to, channel: name }));
  };
  const answer = () => ({ pedidos: sent, whatsappWeb, falhas, aviso });
  if (letters.length === 1) return context.transaction(() => (write(letters[0]!), answer()));
  // Hundreds of them leave others room between.
  const tryWriting = (letter: typeof parcels) => {
    try {
      // Meanwhile some may have been paid.
      context.transaction(() => write(letter.map(({ asked }) => parcelFor(asked))));
    } catch (failure) {
      if (!(failure instanceof Refusal) || !sent.length) throw failure;
      falhas.push(failure.message);
    }
  };
  return inPortions(letters, tryWriting, (turn) => context.transaction(turn)).then(answer);
});
