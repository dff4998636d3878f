/**
 * A second contract of a customer for what he has one for already. Schools enrol their pupils anew each year, and the old contract goes on by itself:
 * families would be charged twice.
 */
import { PersonSchema } from "#schema/person/person_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { CONTRACT, lastingServices } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isCompany } from "../../../src/modules/people/shared/stateRegistration.ts";
import type { Context } from "../../core/context.ts";
import { fold } from "../../core/filter.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { orders } from "../orders/shared/orders.ts";
import { firstIdOf, isLatest } from "./shared/cycles.ts";

const twice = defineEvent({
  key: "vendas.contrato.repetido",
  name: "Contratos repetidos",
  description: "Você fez um contrato de um serviço para quem já tem outro dele, e os dois são cobrados",
  group: "vendas",
});

const lasting = (order: PedidoJson): string[] => lastingServices(order).flatMap(({ servicoId }) => servicoId || []);

/** What was typed for it, without the year or class: a mother who signs for each of her children has their names there. */
const typedFor = (order: PedidoJson): string =>
  [order.obs, ...lastingServices(order).flatMap(({ obs, observacao }) => [obs, observacao])]
    .flatMap((text = "") => fold(text).match(/[a-z]{3,}/g) ?? [])
    .join(" ");

const isForAnother = (one: PedidoJson, other: PedidoJson): boolean => {
  const [own, others] = [typedFor(one), typedFor(other)];
  return Boolean(own && others) && own !== others;
};

function tellTwin(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  const { contract = {}, pessoa, situacao } = order;
  const { user } = context.caller;
  if (!user || !pessoa?.id || contract.renewalNumber || situacao === "CANCELADO") return;
  const known = before?.pessoa?.id === pessoa.id ? lasting(before) : [];
  const added = lasting(order).filter((id) => !known.includes(id));
  // Companies have one for each of their machines or places.
  if (!added.length || isCompany(context.records(PersonSchema).find(pessoa.id) ?? {})) return;
  const twin = orders(context)
    .list({ match: { tipo: CONTRACT, "pessoa.id": pessoa.id } })
    .find(
      (other) =>
        firstIdOf(other) !== firstIdOf(order) &&
        isLatest(other) &&
        other.contract?.status === "CONTRACT_STATUS_ACTIVE" &&
        !other.contract.autoRenewDisabled &&
        !isForAnother(order, other) &&
        lasting(other).some((id) => added.includes(id)),
    );
  if (!twin) return;
  const old = documentLabel(twin);
  const title = `${pessoa.nome} já tem este serviço no ${old}`;
  const body = `Ele continua, e os dois são cobrados. Se o ${documentLabel(order)} o substitui, cancele o ${old}.`;
  notify(context, { event: twice, title, body, actionUrl: documentPath(twin), isQuiet: true }, [user.id!]);
}

joinSales("twinContracts", { of: [CONTRACT], stored: tellTwin });
