/**
 * Whoever shows a repair's order takes the machine home: where it gets another customer, the one who has left it hears of that. If
 * there is no address that is surely his, whoever releases refunds does.
 */
import { countText } from "../../../src/core/format/numbers.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { hasJustNamed } from "./postings.rules.ts";
import { joinSales } from "./shared/joining.ts";
import { machineName } from "./shared/machines.ts";
import { formerBuyer } from "./shared/orders.ts";

const event = defineEvent({
  key: "vendas.os.cliente",
  name: "Ordens de serviço que passaram a outro cliente",
  description:
    "Um colega trocou o cliente de ordens de serviço com equipamentos, e quem os deixou não pôde ser avisado",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

joinSales("machines", {
  of: ["os"],
  stored: (context, order, before) => {
    const machine = machineName(before?.os);
    // Of what he has paid he hears anyway.
    if (!context.caller.user || !before || !machine || before.pagamentos?.some(isEffective)) return;
    const former = formerBuyer(context, order, before, before.createdAt);
    if (!former || hasJustNamed(context, before)) return;
    const label = documentLabel(order);
    const isTold = tellCustomer(context, former.id, (company) => ({
      subject: `Sua ordem de serviço em ${company} mudou`,
      text: `${label}, de ${machine}, agora está em nome de outra pessoa.`,
    }));
    if (isTold) return;
    const names = [`${label}, de ${former.nome} para ${order.pessoa?.nome || "ninguém"}`];
    const titleOf = (count: number) =>
      `${countText(count, "ordem de serviço passou", "ordens de serviço passaram")} a outro cliente`;
    // Insurers and firms often pay in a customer's place.
    countOfDay(context, event, { about: "equipamentos", names, titleOf, isUsual: true, callsFrom: 1 });
  },
});
