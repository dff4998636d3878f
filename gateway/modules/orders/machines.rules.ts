/**
 * Whoever shows a repair's order takes the machine home: where it comes to stand in another customer's name, the one who has left
 * it hears of that. If there is no address that is surely his, whoever releases refunds does.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { foldWords } from "../../../src/core/format/text.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { tellNamesake, tellOtherName } from "./otherNames.ts";
import { hasJustNamed } from "./postings.rules.ts";
import { joinSales } from "./shared/joining.ts";
import { machineName, numbersOf } from "./shared/machines.ts";
import { formerBuyer, isSameBuyer, orders, personOf } from "./shared/orders.ts";

/** Many customers are registered twice. What was written into the other record since the machine came may be a stranger's phone. */
function isRegisteredTwice(
  context: Context,
  { pessoa, createdAt = "" }: PedidoJson,
  other: PedidoJson["pessoa"],
): boolean {
  const { id = "", name } = personOf(context, other?.id) ?? {};
  const [last] = context.records(PersonSchema).versions(id);
  return Boolean(name) && foldWords(pessoa?.nome) === foldWords(name) && !(last && last.at >= createdAt);
}

function tellOwner(context: Context, order: PedidoJson, before: PedidoJson): void {
  // Of what he has paid he hears anyway.
  if (!context.caller.user || !machineName(before.os) || before.pagamentos?.some(isEffective)) return;
  if (hasJustNamed(context, before)) return;
  const former = formerBuyer(context, order, before, before.createdAt);
  if (!former) tellNamesake(context, order, before, before.createdAt);
  if (!former || isRegisteredTwice(context, { ...before, pessoa: former }, order.pessoa)) return;
  const label = documentLabel(order);
  const isTold = tellCustomer(context, former.id, (company) => ({
    subject: `Sua ordem de serviço em ${company} mudou`,
    text: `${label}, do equipamento que você deixou, agora está em nome de outra pessoa.`,
  }));
  if (!isTold)
    tellOtherName(context, `${label}, de ${former.nome || former.telefone} para ${order.pessoa?.nome || "ninguém"}`);
}

/** A machine that waits here for its owner stands in nobody else's order. */
function tellTwin(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  const known = numbersOf(before?.os);
  const numbers = numbersOf(order.os).filter((number) => !known.includes(number));
  if (!context.caller.user || !numbers.length) return;
  const match = { tipo: "os", situacao: "PENDENTE" };
  for (const { id, createdAt, os, pessoa } of orders(context).parts(["id", "createdAt", "os", "pessoa"], { match }))
    if (
      id !== order.id &&
      pessoa?.nome &&
      numbersOf(os).some((number) => numbers.includes(number)) &&
      !isRegisteredTwice(context, { createdAt, pessoa }, order.pessoa) &&
      !isSameBuyer(order.pessoa ?? {}, pessoa)
    )
      return tellOtherName(
        context,
        `${documentLabel(order)}, de ${order.pessoa?.nome || "ninguém"}: ${machineName(order.os)} já está aqui em nome de ${pessoa.nome}`,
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
