/** What customers see and do by a public link, without a session. Answers contain only what they may know. */
import {
  PedidoSchema,
  type PedidoEventTypeJson,
  type PedidoJson,
  type RespostaClienteInfoJson,
  type RespostaClienteJson,
} from "#schema/pedido/pedido_pb.js";
import {
  PublicPedidoService,
  type DocumentoPublicoJson,
  type EventoPublicoJson,
  type GetPublicConfirmReceiptRequestJson,
} from "#schema/pedido/public_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import {
  documentLabel,
  documentType,
  knownNumber,
  objectOf,
  voidText,
} from "../../../src/modules/orders/shared/documentTypes.ts";
import { isPastValidity, reminderDestinations } from "../../../src/modules/orders/shared/quoteReminders.ts";
import { dealName, outcomeOf } from "../../../src/modules/crm/shared/outcomes.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { defineEvent } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { pick } from "../../core/pick.ts";
import { findDeal } from "../crm/shared/deals.ts";
import { automaticChannel } from "../messages/shared/sending.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { trySending } from "./sending.rules.ts";
import { openDocument, openedBy, openReceipt, receiptLink } from "./links.ts";
import { changeOrder, orders, successorOf, withEvent } from "./shared/orders.ts";
import { offeredItems, versionOf } from "./shared/offered.ts";
import { withReceipt } from "./shared/receipt.ts";
import { joinSales } from "./shared/joining.ts";
import { tellSeller } from "./seller.ts";
import { customerNotes } from "../../../src/modules/orders/shared/customerNotes.ts";
import { answeredStage, publicStages, STAGE } from "./shared/stages.ts";

/**
 * One refusal serves a missing id, a deleted document and a kind that may not be followed, so a
 * caller cannot tell from it which of these applies.
 */
const unknown = () => notFound("Documento não encontrado");

/** Finds a document by its company's id and its own. */
function findOrder(store: Store, orgId = "", id = ""): { context: Context; order: PedidoJson } {
  // An empty company or document id skips the lookup and is refused like an unknown one. A deleted
  // entry still lies in the store, hence the check of deletedAt. The context made here carries a
  // company but no user, which is why later changes pass right: null.
  const entry = orgId && id ? store.get(PedidoSchema.typeName, orgId, id) : undefined;
  if (!entry || entry.deletedAt) throw unknown();
  return { context: new Context(store, { orgId }), order: entry.data as PedidoJson };
}

/**
 * The token supplies only the ids of the company and the document. The order itself is read from
 * the store, so the customer sees its present state, and a deleted order is refused even if its
 * token still opens.
 */
function behindToken(store: Store, token = "") {
  const { context, data } = openDocument(store, token);
  return findOrder(store, context.orgId, data.id);
}

const ownName = (context: Context) => companyName(context.orgs.find(context.orgId));

// --- The document

/** Text of an event for customers: the staff's own text may contain addresses, names and reasons. */
function eventText(type: PedidoEventTypeJson | undefined, { tipo }: PedidoJson, description = ""): string {
  const { nome, artigo } = documentType(tipo);
  // Types left out of this list have no text for customers. The ending comes from artigo: with
  // "o", "criad" becomes "criado".
  const texts: Partial<Record<PedidoEventTypeJson, string>> = {
    PEDIDO_EVENT_TYPE_CREATED: `${nome} criad${artigo}`,
    PEDIDO_EVENT_TYPE_CANCELED: `${nome} cancelad${artigo}`,
    // Not the reason that somebody has typed for another table, which could be any sentence.
    PEDIDO_EVENT_TYPE_STAGE_CHANGED: description.startsWith(STAGE) ? description : "",
    PEDIDO_EVENT_TYPE_DELIVERED: "Entregue",
    PEDIDO_EVENT_TYPE_CUSTOMER_ANSWERED: "Você respondeu",
    PEDIDO_EVENT_TYPE_RECEIPT_CONFIRMED: "Recebimento confirmado",
  };
  return (type && texts[type]) ?? "";
}

function publicEvents(order: PedidoJson): EventoPublicoJson[] {
  // An event without a public text disappears entirely, so a new event type stays hidden from
  // customers until eventText gets an entry for it.
  return (order.events ?? []).flatMap(({ type, createdAt, description }) => {
    const descricao = eventText(type, order, description);
    return descricao ? [{ data: createdAt, descricao }] : [];
  });
}

/**
 * True for an answer to whichever version, so an earlier answer is still shown after the quote has
 * changed. Whether the quote waits for an answer is decided by isAnswered, which compares
 * versions.
 */
const wasAnswered = (order: PedidoJson) => Boolean(order.respostaClienteInfo?.respondidoEm);
/** Whether the customer has answered the current version of the quote. */
const isAnswered = (order: PedidoJson) => wasAnswered(order) && order.respostaClienteInfo!.versao === versionOf(order);
/**
 * A changed quote takes answers again: its version no longer equals the answered one, so
 * isAnswered turns false while the quote is still pending.
 */
const takesAnswers = (order: PedidoJson) => order.tipo === "orc" && order.situacao === "PENDENTE" && !isAnswered(order);

/**
 * Takes out the version and the amount, which are stored with the answer for the staff's
 * comparison and are not part of what the customer gave.
 */
const publicAnswer = ({ versao: _1, valorTotal: _2, ...answer }: RespostaClienteInfoJson): RespostaClienteInfoJson =>
  answer;

/** Who has paid a part of a sale reads what is left. */
const leftToPay = ({ tipo, situacao, divida, valorTotal }: PedidoJson): number | undefined =>
  tipo !== "orc" && situacao === "PENDENTE" && divida !== valorTotal ? divida : undefined;

function publicDocument(context: Context, order: PedidoJson): DocumentoPublicoJson {
  const org = context.orgs.find(context.orgId);
  // For a quote, the first stage being the current one hides both acompanhamento and etapas below.
  // A quote without stages counts as begun, because stages[0] is then undefined.
  const stages = publicStages(context, order);
  // Hide the first stage of a quote ("being written") from the customer.
  const isBegun = order.tipo !== "orc" || !stages[0]?.atual;
  // Fields are named one by one instead of spreading the order, so a field added to the order
  // later stays private until somebody lists it here. Costs and the customer's contact data must
  // not enter this list.
  return {
    ...pick(order, [
      "id",
      "tipo",
      "numero",
      "situacao",
      "createdAt",
      "validade",
      "previsaoEntrega",
      "previsaoEntregaDescricao",
      "dataHoraEntrega",
      "valorSubtotal",
      "descontoValor",
      "acrescimoValor",
      "valorFrete",
      "valorTotal",
    ]),
    obs: customerNotes(order),
    numeroConhecido: knownNumber(order),
    proporcional: order.contract?.proporcional,
    faltaPagar: leftToPay(order),
    empresaNome: ownName(context),
    empresaTelefone: org?.telefone,
    empresaLogoUrl: org?.logoLink,
    clienteNome: order.pessoa?.nome,
    vendedorNome: order.vendedor?.nome,
    itens: offeredItems(order),
    ...(isBegun && { acompanhamento: order.acompanhamento, etapas: stages }),
    eventos: publicEvents(order),
    resposta: wasAnswered(order) ? publicAnswer(order.respostaClienteInfo!) : undefined,
    aceitaResposta: takesAnswers(order),
    vencido: order.tipo === "orc" && isPastValidity(order),
    versao: versionOf(order),
    objeto: objectOf(order.os),
    defeitoReclamado: order.os?.defeitoReclamado,
  };
}

/** Views within this time count as one visit. */
const SAME_VISIT = 30 * 60_000;

// Reading has a side effect here: opening a quote may add a visit to its events. Sales and service
// orders are shown without noting anything.
rule(PublicPedidoService.method.getDocumento, ({ token }, { store }) => {
  const { context, order } = behindToken(store, token);
  const last = order.events?.findLast(({ type }) => type === "PEDIDO_EVENT_TYPE_CUSTOMER_VIEWED");
  // The window runs from the last recorded visit, not from the last view. After a visit noted at
  // 10:00, a reload at 10:20 adds nothing, but one at 10:31 is noted, since 31 minutes exceed 30.
  // Without an earlier visit the date falls back to 1970, so the first opening is recorded.
  if (order.tipo === "orc" && Date.now() - Date.parse(last?.createdAt ?? "1970-01-01") > SAME_VISIT) {
    changeOrder(
      context,
      order.id!,
      (stored) =>
        withEvent(context, stored, "PEDIDO_EVENT_TYPE_CUSTOMER_VIEWED", "O cliente abriu o orçamento pelo link"),
      { right: null },
    );
  }
  // The order read before the visit was noted is good enough: eventText has no entry for a visit,
  // so the new event would not appear in the document anyway.
  return { documento: publicDocument(context, order) };
});

// --- The customer's answer to a quote

const answered = defineEvent({
  key: "vendas.orcamento.respondido",
  name: "Cliente respondeu um orçamento",
  description: "O cliente aprovou, recusou ou pediu algo pelo link do orçamento",
  group: "vendas",
});

interface Answer {
  /** Text for the staff. */
  text: string;
  /** Required member of the answer, with the message if it is missing. */
  needs?: { member: "mensagem" | "opcao"; refusal: string };
  /** Code of the stage into which the quote goes. */
  stage?: "APROVADO" | "RECUSADO";
}

/**
 * Only approval and refusal settle the quote and move its stage; the other answers leave it where
 * it is. A kind without an entry, such as the unspecified one, is refused. The texts continue a
 * sentence that begins with the customer, as in "Cliente pede um ajuste".
 */
const answers: Partial<Record<RespostaClienteJson, Answer>> = {
  RESPOSTA_CLIENTE_APROVADO: { text: "aprovou o orçamento", stage: "APROVADO" },
  RESPOSTA_CLIENTE_AJUSTE: {
    text: "pede um ajuste",
    needs: { member: "mensagem", refusal: "Escreva o que deve mudar." },
  },
  RESPOSTA_CLIENTE_CONVERSA: {
    text: "quer conversar",
    needs: { member: "opcao", refusal: "Escolha quando prefere conversar." },
  },
  RESPOSTA_CLIENTE_MAIS_PRAZO: {
    text: "pede mais prazo",
    needs: { member: "opcao", refusal: "Escolha de quanto tempo precisa." },
  },
  RESPOSTA_CLIENTE_RECUSADO: {
    text: "não vai seguir",
    stage: "RECUSADO",
    needs: { member: "opcao", refusal: "Escolha um motivo." },
  },
};

rule(
  PublicPedidoService.method.respondDocumento,
  (
    { token, resposta = "RESPOSTA_CLIENTE_UNSPECIFIED", nome = "", mensagem = "", opcao = "", versao: seen = "" },
    { store },
  ) => {
    const kind = answers[resposta];
    if (!kind) throw invalid("Escolha uma resposta.", "resposta");
    // Trimming comes before the check for the required member, so a message of spaces counts as
    // missing. The trimmed values are also the ones compared and stored, so a retry that differs
    // just in outer spaces is still the same answer.
    const given = { resposta, nome: nome.trim(), mensagem: mensagem.trim(), opcao: opcao.trim() };
    if (kind.needs && !given[kind.needs.member]) throw invalid(kind.needs.refusal, kind.needs.member);
    const { context, order } = behindToken(store, token);
    // Every check on the order's state runs inside the callback, on the stored order it receives,
    // and not on the one read above for its id. Keep new checks there, or they may judge a state
    // that has changed meanwhile.
    const pedido = changeOrder(
      context,
      order.id!,
      (stored) => {
        const known = stored.respostaClienteInfo;
        // The version that the customer's page showed. A caller who sends none is taken to answer
        // the current version, so the check against a changed quote cannot stop him.
        const versao = seen || versionOf(stored);
        // The same answer was sent before: a double click, or a retry after a lost answer.
        const isSame =
          wasAnswered(stored) &&
          (known!.versao || versao) === versao &&
          (["resposta", "nome", "mensagem", "opcao"] as const).every(
            (member) => (known?.[member] || "") === given[member],
          );
        // This must stay ahead of the refusals. After a first approval the quote counts as
        // answered, so a second click would otherwise get JA_RESPONDIDO instead of the stored
        // answer. Returning the order as it is adds no event, message or new time. An earlier
        // answer stored without a version matches whichever version is sent.
        if (isSame) return stored;
        if (stored.tipo !== "orc") throw invalid("Este documento não espera uma resposta.");
        // Checked before takesAnswers, which is false for an answered quote too and would then
        // give the wrong reason, that the quote is closed.
        if (isAnswered(stored))
          throw new Refusal(
            409,
            "JA_RESPONDIDO",
            "Este orçamento já foi respondido. Para mudar a resposta, fale com a empresa.",
          );
        // Who has said yes on the phone may press the button as well.
        const made = orders(context).find(stored.convertidoParaId ?? "");
        // Other kinds and answered quotes are out by now, so false here means that the quote is no
        // longer pending. If a document was made of it, the message names that document, and
        // someone who approves reads that no answer is needed.
        if (!takesAnswers(stored))
          throw new Refusal(
            409,
            "ORCAMENTO_ENCERRADO",
            made
              ? `Este orçamento já virou ${documentLabel(made)}. ${resposta === "RESPOSTA_CLIENTE_APROVADO" ? "Não é preciso responder." : "Para mudar ou recusar, fale com a empresa."}`
              : "Este orçamento já foi encerrado. Fale com a empresa.",
          );
        // Only an approval demands the current version, as it agrees to items and a total. A
        // refusal of an older version is stored under that version, so isAnswered stays false and
        // the changed quote still waits for its own answer.
        if (resposta === "RESPOSTA_CLIENTE_APROVADO" && versao !== versionOf(stored)) {
          throw new Refusal(
            409,
            "ORCAMENTO_MUDOU",
            "A empresa mudou este orçamento enquanto você lia. Confira os itens e o total, e aprove de novo.",
          );
        }
        // Expiry blocks approval alone; the other answers pass, or nobody could ask for more time
        // on an expired quote.
        if (resposta === "RESPOSTA_CLIENTE_APROVADO" && isPastValidity(stored)) {
          throw new Refusal(
            409,
            "ORCAMENTO_VENCIDO",
            `Este orçamento venceu em ${formatDatetime(stored.validade, "DD/MM/YYYY")}. Peça mais prazo à empresa.`,
          );
        }
        // The total is kept only if the answer is for the current version. For an older one, the
        // stored total is not the amount that the customer read, so it is left out.
        const respostaClienteInfo = {
          ...{ ...given, respondidoEm: new Date().toISOString(), versao },
          ...(versao === versionOf(stored) && { valorTotal: stored.valorTotal }),
        };
        // Empty parts drop out with their separator: opcao "Preço" without a message gives
        // "Preço", and with the message "Caro" it gives "Preço: Caro".
        const details = [given.opcao, given.mensagem].filter(Boolean).join(": ");
        const told = withEvent(
          context,
          { ...stored, respostaCliente: resposta, respostaClienteInfo },
          "PEDIDO_EVENT_TYPE_CUSTOMER_ANSWERED",
          `Cliente ${kind.text}${details && `: ${details}`}`,
        );
        context.afterwards(() => {
          const title = `${documentLabel(stored)}: o cliente ${kind.text}`;
          const deal = stored.origem === "crm.deal" ? findDeal(context, stored.origemId) : undefined;
          // Only an approval contradicts a deal marked as lost, so only then does the seller get
          // the hint. In other cases it is false, and the filter below removes it from the body.
          const isLost = kind.stage === "APROVADO" && outcomeOf(deal?.dealData?.outcome) === "DEAL_OUTCOME_LOST";
          const hint = isLost && `A oportunidade "${dealName(deal!.title)}" está marcada como perdida`;
          const body = [stored.pessoa?.nome, details, hint].filter(Boolean).join(" · ");
          tellSeller(context, stored, { event: answered, title, body });
        });
        // Whoever has the link can answer in his name, also the staff.
        if (kind.stage)
          tellCustomer(context, stored.pessoa?.id, (company) => ({
            subject: `Sua resposta a ${company}`,
            text: `${documentLabel(stored)}: pelo link que ${company} enviou, você ${kind.text}.`,
          }));
        // The stage is moved on told, not on stored; otherwise the answer and its event would be
        // lost from the result.
        return kind.stage ? answeredStage(context, told, kind.stage) : told;
      },
      { right: null },
    );
    // After a repeated answer this is the first one, with its original respondidoEm.
    return { resposta: publicAnswer(pedido.respostaClienteInfo!) };
  },
);

joinSales("extendedQuotes", {
  /** Tells a customer who asked for more time that the quote was extended. */
  stored: (context, order, before) => {
    // Date.parse("") is NaN, and comparisons with NaN are false. A new quote, one that gets its
    // first date, and one whose date is removed therefore do not count as extended; only a later
    // date in place of an earlier one does.
    const isExtended = order.tipo === "orc" && Date.parse(order.validade ?? "") > Date.parse(before?.validade ?? "");
    if (
      !isExtended ||
      order.situacao !== "PENDENTE" ||
      order.respostaCliente !== "RESPOSTA_CLIENTE_MAIS_PRAZO" ||
      isPastValidity(order)
    )
      return;
    // The sending goes on after the request, so it gets a context of its own with the company and
    // no user.
    const own = new Context(context.store, { orgId: context.orgId });
    const tell = async () => {
      // Destinations are served one after the other. A channel that cannot send, or a problem
      // reported by trySending, becomes an event on the order, and the loop goes on to the next
      // destination.
      for (const { canal, destino } of reminderDestinations(order)) {
        const channel = automaticChannel(own, canal);
        const problem = channel
          ? await trySending(own, { order, channel, to: destino, eventType: "vendas.orcamento.lembrete" })
          : "este canal não envia avisos";
        const [type, text] = problem
          ? (["PEDIDO_EVENT_TYPE_NOTICE_FAILED", `O aviso da nova validade não foi enviado: ${problem}`] as const)
          : (["PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER", `Nova validade avisada para ${destino}`] as const);
        // The event is added to the order as stored at this moment, since it may have changed
        // during the sending. The validity stays the same, so this change cannot count as another
        // extension.
        changeOrder(own, order.id!, (stored) => withEvent(own, stored, type, text, { canal, destino }), {
          right: null,
        });
      }
    };
    // Nothing waits for the sending, so whoever extends the quote is not held up by it. The catch
    // is needed because a rejection here would reach no caller and stay unhandled.
    context.afterwards(
      () => void tell().catch((failure: unknown) => console.error("O aviso da nova validade falhou:", failure)),
    );
  },
});

// --- Tracking

/** Whether customers can follow the stages: only those of sales and service orders. */
const isFollowed = ({ tipo }: PedidoJson) => tipo === "os" || tipo === "ped";

rule(PublicPedidoService.method.getOsTracking, ({ orgId, id }, { store }) => {
  const { context, order: known } = findOrder(store, orgId, id);
  // The kind is checked after following the successor, so an old id keeps working if a sale or
  // service order took its place. The id in the answer may then differ from the one asked for.
  const order = successorOf(context, known);
  if (!isFollowed(order)) throw unknown();
  const { tipo, numero, acompanhamento, createdAt, previsaoEntrega, dataHoraEntrega } = order;
  // No token is asked for here, only ids, so the answer leaves out the customer, the items and the
  // amounts.
  return {
    id: order.id,
    tipo,
    numero,
    acompanhamento,
    createdAt,
    previsaoEntrega,
    dataHoraEntrega,
    situacao: voidText(order.situacao),
    empresaNome: ownName(context),
    etapas: publicStages(context, order),
  };
});

// --- Confirmation of receipt

const isReceived = (order: PedidoJson) =>
  isFollowed(order) && (order.situacao === "PENDENTE" || order.situacao === "FECHADO");

/** Both ids stand in each address of the app: only the link's token shows that the company has asked this customer. */
function behindReceipt(store: Store, { orgId, id, token }: GetPublicConfirmReceiptRequestJson) {
  // The token comes first: without a valid one, nothing is said about the ids. It also decides
  // which order is meant; the ids of the request only have to agree with it.
  const link = openReceipt(store, token);
  const found = findOrder(store, link.context.orgId, link.data.id);
  // Must come before isReceived, which is false for a cancelled order and would hide the reason
  // behind the general refusal.
  if (found.order.situacao === "CANCELADO")
    throw notFound(`${documentLabel(found.order)} foi cancelad${documentType(found.order.tipo).artigo}.`);
  const named = findOrder(store, orgId, id);
  // The address may still name a document that was replaced, so its successor is compared with the
  // token's order. A valid token combined with the id of an unrelated order is refused.
  if (successorOf(named.context, named.order).id !== found.order.id || !isReceived(found.order)) throw unknown();
  return found;
}

rule(PublicPedidoService.method.getConfirmReceipt, (request, { store }) => {
  const { order, context } = behindReceipt(store, request);
  // The staff member's user id is kept from the customer. Without a confirmation the rest is an
  // empty object, and the missing dateTime makes the answer leave the member out.
  const { userId: _1, ...confirmationReceipt } = order.confirmationReceipt ?? {};
  return {
    id: order.id,
    numero: order.numero,
    tipo: order.tipo,
    createdAt: order.createdAt,
    empresaNome: ownName(context),
    confirmationReceipt: confirmationReceipt.dateTime ? confirmationReceipt : undefined,
  };
});

rule(PublicPedidoService.method.confirmReceipt, ({ confirmerName = "", ...link }, { store }) => {
  const userName = confirmerName.trim();
  if (!userName) throw invalid("Informe o seu nome.", "confirmerName");
  const { context, order } = behindReceipt(store, link);
  let jaConfirmado = true;
  const pedido = changeOrder(
    context,
    order.id!,
    (stored) => {
      // Read from the stored order within the change, before withReceipt adds a confirmation; read
      // afterwards it would always be true.
      jaConfirmado = Boolean(stored.confirmationReceipt?.dateTime);
      // A repeated confirmation stops at the first condition, so the customer gets no second
      // message.
      const isTold =
        !jaConfirmado &&
        tellCustomer(context, stored.pessoa?.id, (company) => ({
          subject: `Recebimento confirmado em ${company}`,
          // Without the name, which anybody can type: it might be any text.
          text: `Pelo link que ${company} enviou, foi confirmado em seu nome que ${documentLabel(stored)} chegou.`,
        }));
      // If the customer could not be told, the event also says who opened the link, as she has no
      // chance to object. The result reads like "Recebimento confirmado por Rita, pelo link, que …
      // abriu em …".
      const way = `, pelo link${isTold ? "" : openedBy(context, stored.id!)}`;
      return withReceipt(context, stored, { userName, url: receiptLink(context, stored) }, way);
    },
    { right: null },
  );
  // After a repeat this is the first confirmation, so the answer may show another name than the
  // one just typed.
  const { userId: _1, ...confirmationReceipt } = pedido.confirmationReceipt!;
  return { confirmationReceipt, jaConfirmado };
});
