/**
 * Whoever buys as a guest becomes a customer when he has paid. He is known by his CPF or CNPJ alone: telephone and e-mail were typed by a
 * visitor, so they neither lead to anybody of the register nor prove who he is.
 */
import type { PedidoJson, PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { isValidCnpj, isValidCpf, onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { isFromStore } from "../../../src/modules/orders/shared/documentTypes.ts";
import { joinTags } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { placeOf } from "../orders/shared/ownPlace.ts";
import { withClaimed } from "../people/shared/contacts.ts";

function enter(context: Context, guest: PedidoPessoaJson, cpfCnpj: string): PersonJson {
  const { nome: name = "", email = "", telefone = "" } = guest;
  const contact = withClaimed(withClaimed({ id: newId(), name }, "phone", telefone), "email", email);
  return context.records(PersonSchema).create({
    name,
    cpfCnpj,
    status: "PERSON_STATUS_ACTIVE",
    tags: joinTags(["customer"], []),
    contacts: email || telefone ? [contact] : [],
    address: guest.endEndereco ? [{ id: newId(), ...placeOf(guest) }] : [],
  });
}

const isPaidByGuest = (order: PedidoJson): boolean =>
  isFromStore(order) && order.tipo !== "cart" && order.situacao === "FECHADO" && !order.pessoa?.id;

joinSales("buyers", {
  complete: (context, order) => {
    const cpfCnpj = onlyCpfCnpj(order.pessoa?.cpfCnpj);
    if (!isPaidByGuest(order) || !order.pessoa?.nome || !(isValidCpf(cpfCnpj) || isValidCnpj(cpfCnpj))) return order;
    const known = context.records(PersonSchema).first({ match: { cpfCnpj } });
    const { id } = known ?? enter(context, order.pessoa, cpfCnpj);
    // His portal shows the purchase once somebody has said that it is his.
    return { ...order, pessoa: { ...order.pessoa, id, avulso: false, digitado: true } };
  },
});
