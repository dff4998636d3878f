/** Whoever has paid for goods hears when they go to another address: anybody who may change sales can write his own. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { sendMail, shortGreeting } from "../../core/outbox.ts";
import { greetingName, provenAddress } from "../people/shared/contacts.ts";
import { joinSales } from "./shared/joining.ts";
import { withEvent } from "./shared/orders.ts";

const placeOf = ({ delivery }: PedidoJson): string =>
  [delivery?.address?.address, delivery?.address?.number, delivery?.address?.city].filter(Boolean).join(", ");

joinSales("deliveryChanges", {
  of: ["ped", "os"],
  complete: (context, order, before) => {
    const [place, was] = [placeOf(order), before ? placeOf(before) : ""];
    const isPaid = before?.pagamentos?.some(isEffective);
    if (!context.caller.user || !isPaid || !was || place === was) return order;
    const person = order.pessoa?.id ? context.records(PersonSchema).find(order.pessoa.id) : undefined;
    const to = person && provenAddress(context, person, "email");
    const company = companyName(context.orgs.get(context.orgId));
    const where = place ? `vai para ${place}` : "não vai mais para o seu endereço";
    if (to)
      context.afterwards(() =>
        sendMail(context, {
          to,
          subject: `Outra entrega para a sua compra em ${company}`,
          text: `${shortGreeting(greetingName(person))}. ${documentLabel(order)} agora ${where}. Se não foi você que pediu, avise a empresa agora.`,
        }),
      );
    return withEvent(
      context,
      order,
      "PEDIDO_EVENT_TYPE_STAGE_CHANGED",
      `Entrega mudou de ${was} para ${place || "nenhum endereço"}`,
    );
  },
});
