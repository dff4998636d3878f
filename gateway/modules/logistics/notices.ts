/** Tells customers where their orders are, in the company's own words or in those of the system. */
import type { ChannelJson, MessageJson } from "#schema/apps/message/message_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ShipmentConfigJson, ShipmentOrderJson } from "#schema/shipment/shipment_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { whileRunning } from "../../core/starting.ts";
import { escapeHtml, publicAddress } from "../../core/pages.ts";
import { approvedBy, templateFor, wordsBy } from "../messages/shared/chosenTemplate.ts";
import { send, automaticWhatsApp } from "../messages/shared/sending.ts";
import { documentToken } from "../orders/shared/documentLinks.ts";
import { newsAddresses } from "../orders/shared/newsOf.ts";
import { changeOrder, orders, withEvent } from "../orders/shared/orders.ts";
import { isOver, storedStage } from "../orders/shared/stages.ts";
import { configOf, tripsOf } from "./shipments.ts";

type DeliveryStep = "DISPATCHED" | "DELIVERED" | "FAILED";

const eventTypes: Record<DeliveryStep, string> = {
  DISPATCHED: "vendas.pedido.enviado",
  DELIVERED: "vendas.pedido.entregue",
  FAILED: "vendas.pedido.nao_entregue",
};
const subjects: Record<DeliveryStep, string> = {
  DISPATCHED: "Seu pedido {{pedido.numero}} está a caminho",
  DELIVERED: "Seu pedido {{pedido.numero}} foi entregue",
  FAILED: "Não conseguimos entregar o pedido {{pedido.numero}}",
};
const ending = { DISPATCHED: "Dispatched", DELIVERED: "Delivered", FAILED: "Failed" } as const;
const kinds = { EMAIL: "Email", SMS: "Sms", WHATSAPP: "Whatsapp" } as const;

export interface Words {
  channel: ChannelJson;
  subject: string;
  content: string;
  /** The account for the text: Meta approves a template for one business account. */
  account?: Pick<MessageJson, "integrationId" | "customFields">;
  /** Why there is no text for this channel. */
  failure?: string;
}

const ownText = (config: ShipmentConfigJson, kind: keyof typeof kinds, step: DeliveryStep): string =>
  String(config[`template${kinds[kind]}${ending[step]}`] ?? "").trim();

/** The texts of a delivery step, by channel. Load them before a transaction, since this may have to wait. */
export async function wordsFor(context: Context, step: DeliveryStep): Promise<Words[]> {
  const config = configOf(context);
  if (!config.notifyRecipient || !config.notifyOnStatus?.includes(step)) return [];
  const wanted = (Object.keys(kinds) as (keyof typeof kinds)[]).filter((kind) =>
    config.notificationChannels?.includes(kind),
  );
  return Promise.all(
    wanted.map(async (kind): Promise<Words> => {
      const channel: ChannelJson = kind === "WHATSAPP" ? automaticWhatsApp(context) : `CHANNEL_${kind}`;
      const own = ownText(config, kind, step);
      // Official WhatsApp allows only texts approved by Meta.
      if (own && channel !== "CHANNEL_WHATSAPP_OFFICIAL") {
        return {
          channel,
          subject: subjects[step],
          content:
            kind === "EMAIL"
              ? own
                  .split(/\n+/)
                  .map((line) => `<p>${escapeHtml(line)}</p>`)
                  .join("")
              : own,
        };
      }
      try {
        const template = await templateFor(context, { eventType: eventTypes[step], channel });
        const { subject = "", content = "", integrationId } = template;
        return { channel, subject, content, account: { integrationId, ...approvedBy(template) } };
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        return { channel, subject: "", content: "", failure: error.message };
      }
    }),
  );
}

/** Where a customer follows his order: on the company's own page, if it has one. */
export function deliveryTrackingLink(context: Context, code: string): string {
  const own = configOf(context).publicTrackingUrl?.trim().replace(/\/+$/, "");
  if (!own) return publicAddress(`/rastreio/${code}`);
  // "…/rastreio?codigo=" takes the code as it stands.
  return /[?#].*=$/.test(own) ? own + encodeURIComponent(code) : `${own}/${code}`;
}

const valuesOf = (context: Context, order: PedidoJson, link: string, due: string): Record<string, string> => {
  const org = context.orgs.find(context.orgId);
  return {
    "cliente.nome": order.pessoa?.nome ?? "",
    "empresa.nome": companyName(org),
    "empresa.telefone": org?.telefone ?? "",
    "pedido.documento": "Pedido",
    "pedido.numero": String(order.numero ?? ""),
    "pedido.valor": formataDinheiro(order.valorTotal),
    "pedido.link": link,
    "pedido.prazo": due,
    "entrega.link": link,
    "entrega.previsao": due,
  };
};

/** The first placeholder that customers would read with its braces; empty if there is none. */
export function unknownPlaceholder(context: Context, text: string): string {
  const known = valuesOf(context, {}, "", "");
  const found = Array.from(text.matchAll(/\{+([^{}]*)\}+/g));
  return (
    found.find(([token, name = ""]) => !/^\{\{[^{}]+\}\}$/.test(token) || known[name.trim()] === undefined)?.[0] ?? ""
  );
}

/** Notifies the customer of an order; answers why a message could not be sent, which does not stop the delivery. */
export function tellCustomer(
  context: Context,
  { orderId = "", trackingCode = "", expectedDelivery }: ShipmentOrderJson,
  words: readonly Words[],
): string {
  if (!words.length) return "";
  const order = orders(context).get(orderId);
  // What went without a truck is followed on the page of the order.
  const link = trackingCode
    ? deliveryTrackingLink(context, trackingCode)
    : publicAddress(`/documento/${documentToken(context, order)}`);
  const due = expectedDelivery ? formatDatetime(expectedDelivery, "DD/MM/YYYY") : "a combinar";
  const values = valuesOf(context, order, link, due);
  const failures = words.flatMap(({ channel, subject, content, account, failure }) => {
    if (failure) return failure;
    const isMail = channel === "CHANNEL_EMAIL";
    const addresses = newsAddresses(context, order, isMail ? "email" : "phone");
    if (!addresses.length) return isMail ? "O cliente não tem e-mail." : "O cliente não tem telefone.";
    const sendTo = (to: string): string => {
      try {
        context.transaction(() =>
          send(context, [
            {
              channel,
              type: "MESSAGE_TYPE_NOTICE",
              participantIds: [to],
              ...wordsBy({ subject, content }, channel, values),
              documentId: order.id,
              ...account,
            },
          ]),
        );
        return "";
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        return error.message;
      }
    };
    return addresses.map(sendTo);
  });
  return [...new Set(failures.filter(Boolean))].join(" ");
}

/** Whether the stage that an order has just reached tells its customer itself that it is on its way. */
export const isToldByStage = (context: Context, orderId: string): boolean =>
  storedStage(context, orders(context).find(orderId)?.acompanhamento?.id)?.regras?.some(
    ({ trigger, actions = [] }) =>
      trigger === "ON_ENTER" &&
      actions.some(({ onlySeller, message, channels = [] }) =>
        Boolean(!onlySeller && message === eventTypes.DISPATCHED && channels.length),
      ),
  ) ?? false;

const HANDED_OVER = "entregue";
const running = whileRunning(new Set<Promise<void>>());
/** Resolves when all customers are told. */
export async function noticesAtRest(): Promise<void> {
  while (running.size) await Promise.all(running);
}

async function tellHandedOver(context: Context, id: string): Promise<void> {
  const words = await wordsFor(context, "DELIVERED");
  if (!words.length) return;
  changeOrder(
    context,
    id,
    (order) => {
      const wasTold = order.events?.some(({ details = "" }) => details.includes(`"aviso":"${HANDED_OVER}"`));
      if (!order.dataHoraEntrega || isOver(order) || wasTold) return order;
      const failure = tellCustomer(context, tripsOf(context, id)[0] ?? { orderId: id }, words);
      return failure
        ? withEvent(context, order, "PEDIDO_EVENT_TYPE_NOTICE_FAILED", `O aviso da entrega não foi enviado: ${failure}`)
        : withEvent(context, order, "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER", "Avisado da entrega", { aviso: HANDED_OVER });
    },
    { right: null },
  );
}

/** Tells the customer of a delivery that somebody has marked in the order itself, once it is stored. */
export const afterHandingOver = ({ store, orgId }: Context, id: string): void =>
  store.afterwards(() => {
    const work = tellHandedOver(new Context(store, { orgId }), id)
      .catch((failure: unknown) => console.error("O aviso da entrega falhou:", failure))
      .finally(() => running.delete(work));
    running.add(work);
  });
