/** What a customer takes out in the portal and pays there waits for the staff, who hear of it like of an order of the online store. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayText } from "../../../src/core/money/days.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { CARD, isPaid } from "../../../src/modules/membershipcards/shared/cards.ts";
import { documentLabel, documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { events } from "../agenda/shared/events.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { AUTHORIZATION } from "../partnerships/shared/authorizations.ts";
import { zoneOf } from "./bookings.ts";

const taken = defineEvent({
  key: "portal.contratacao",
  name: "Cliente contratou pelo portal",
  description: "Um cliente contratou um serviço ou pediu um atendimento pelo portal, e já pagou",
  group: "portal",
  permission: ["vendas.contrato.consulta", "vendas.carteirinha.consulta", "vendas.autorizacao.consulta"],
  hasGroups: true,
});

function appointmentOf(context: Context, id = ""): string {
  const event = id ? events(context).find(id) : undefined;
  if (!event) return "";
  const { day, time } = wallOf(event.startTime!, zoneOf(context, event.scheduleId));
  return `${dayText(day)} às ${time}`;
}

/** Who of the staff receives a payment knows of it, and each further cycle goes on by itself. */
const isNews = ({ caller }: Context, order: PedidoJson): boolean =>
  order.origem === "portal" && !caller.user && !order.contract?.renewalNumber && isPaid(order);

joinSales("takenInPortal", {
  of: [CARD, "TIPO_CONTRACT", AUTHORIZATION],
  changed: (context, order) => {
    if (!isNews(context, order)) return;
    const { pessoa, servicos = [], valorTotal, agendaEventId, tipo } = order;
    const names = servicos.map(({ servicoNome }) => servicoNome).join(", ");
    notify(context, {
      event: taken,
      title: `${documentLabel(order)} chegou pelo portal`,
      body: [pessoa?.nome, names, appointmentOf(context, agendaEventId), formataDinheiro(valorTotal)]
        .filter(Boolean)
        .join(" · "),
      actionUrl: documentPath(order),
      permission: `${documentType(tipo).permission}.consulta`,
    });
  },
});
