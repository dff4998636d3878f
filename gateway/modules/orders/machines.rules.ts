/**
 * Whoever shows a repair's order takes the machine home: where it comes to stand in another customer's name, the one who has left
 * it hears of that. If there is no address that is surely his, whoever releases refunds does.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { hasJustNamed } from "./postings.rules.ts";
import { joinSales } from "./shared/joining.ts";
import { machineName } from "./shared/machines.ts";
import { formerBuyer, isSameBuyer, orders } from "./shared/orders.ts";

const event = defineEvent({
  key: "vendas.os.cliente",
  name: "Equipamentos de clientes em nome de outros",
  description:
    "Um colega trocou o cliente de ordens de serviço, ou pôs o equipamento em outra, e quem o deixou não pôde ser avisado",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

/** Insurers and firms often pay in a customer's place. */
const tellKeeper = (context: Context, what: string): void =>
  countOfDay(context, event, {
    about: "equipamentos",
    names: [what],
    titleOf: (count) =>
      `${countText(count, "equipamento de cliente ficou", "equipamentos de clientes ficaram")} em nome de outro`,
    isUsual: true,
    callsFrom: 1,
  });

function tellOwner(context: Context, order: PedidoJson, before: PedidoJson): void {
  // Of what he has paid he hears anyway.
  if (!context.caller.user || !machineName(before.os) || before.pagamentos?.some(isEffective)) return;
  const former = formerBuyer(context, order, before, before.createdAt);
  if (!former || hasJustNamed(context, before)) return;
  const label = documentLabel(order);
  const isTold = tellCustomer(context, former.id, (company) => ({
    subject: `Sua ordem de serviço em ${company} mudou`,
    text: `${label}, do equipamento que você deixou, agora está em nome de outra pessoa.`,
  }));
  if (!isTold) tellKeeper(context, `${label}, de ${former.nome} para ${order.pessoa?.nome || "ninguém"}`);
}

/** A machine is known by its serial number: one that waits here for its owner stands in nobody else's order. */
function tellTwin(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  const { numeroSerie } = order.os ?? {};
  if (!context.caller.user || !numeroSerie || numeroSerie === before?.os?.numeroSerie) return;
  const match = { tipo: "os", situacao: "PENDENTE", "os.numeroSerie": numeroSerie };
  const other = orders(context)
    .list({ match })
    .find(({ id, pessoa }) => id !== order.id && pessoa?.nome && !isSameBuyer(order.pessoa ?? {}, pessoa));
  if (other)
    tellKeeper(
      context,
      `${documentLabel(order)}, de ${order.pessoa?.nome || "ninguém"}, tem ${machineName(order.os)}, de ${other.pessoa!.nome}`,
    );
}

joinSales("machines", {
  of: ["os"],
  stored: (context, order, before) => {
    if (before) tellOwner(context, order, before);
    tellTwin(context, order, before);
  },
  merged: (context, parts, { pessoa }) => {
    for (const part of parts) tellOwner(context, { ...part, pessoa }, part);
  },
});
