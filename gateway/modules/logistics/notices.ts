/** Tells customers where their orders are, in the company's own words or in those of the system. */
import type { ChannelJson, MessageJson } from "#schema/apps/message/message_pb.js";
import type { ShipmentConfigJson, ShipmentOrderJson } from "#schema/shipment/shipment_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fillVariables } from "../../../src/modules/messages/shared/variables.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { escapeHtml, publicAddress } from "../../core/pages.ts";
import { approvedBy, templateFor } from "../messages/shared/chosenTemplate.ts";
import { send, automaticWhatsApp } from "../messages/shared/sending.ts";
import { orders } from "../orders/shared/orders.ts";
import { addressNow } from "../people/shared/contacts.ts";
import { configOf } from "./shipments.ts";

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

/** Notifies the customer of an order; answers why a message could not be sent, which does not stop the delivery. */
export function tellCustomer(
  context: Context,
  { orderId = "", trackingCode = "", expectedDelivery }: ShipmentOrderJson,
  words: readonly Words[],
): string {
  if (!words.length) return "";
  const order = orders(context).get(orderId);
  const org = context.orgs.find(context.orgId);
  const link = deliveryTrackingLink(context, trackingCode);
  const due = expectedDelivery ? formatDatetime(expectedDelivery, "DD/MM/YYYY") : "a combinar";
  const values = {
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
  const failures = words.map(({ channel, subject, content, account, failure }) => {
    if (failure) return failure;
    const isMail = channel === "CHANNEL_EMAIL";
    const { id, email, telefone } = order.pessoa ?? {};
    const to = addressNow(context, id, isMail ? "email" : "phone", isMail ? email : telefone);
    if (!to) return isMail ? "O cliente não tem e-mail." : "O cliente não tem telefone.";
    try {
      context.transaction(() =>
        send(context, [
          {
            channel,
            type: "MESSAGE_TYPE_NOTICE",
            participantIds: [to],
            title: fillVariables(subject, values),
            content: fillVariables(content, values, isMail ? escapeHtml : undefined),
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
  });
  return [...new Set(failures.filter(Boolean))].join(" ");
}
