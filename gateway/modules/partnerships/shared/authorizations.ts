/** Authorizations under benefit agreements, by the appointment for which they were made. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";

export const AUTHORIZATION = "TIPO_AUTHORIZATION";

const valid = { tipo: AUTHORIZATION, situacao: ["PENDENTE", "FECHADO"] };

/** The valid authorizations for an appointment. */
export const authorizationsOf = (context: Context, agendaEventId: string): PedidoJson[] =>
  agendaEventId ? orders(context).list({ match: { ...valid, agendaEventId } }) : [];

/** Ids of the days of a series for which there are valid authorizations. */
export const authorizedDays = (context: Context, seriesId: string): string[] =>
  orders(context)
    .list({
      match: valid,
      conditions: [
        { fieldName: "agendaEventId", operator: "GTE", value: `${seriesId}_0` },
        { fieldName: "agendaEventId", operator: "LTE", value: `${seriesId}_9999` },
      ],
    })
    .map(({ agendaEventId }) => agendaEventId!);
