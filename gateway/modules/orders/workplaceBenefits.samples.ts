/** Sample of a benefit agreement, with authorizations. */
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { readMessage } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { noteExample } from "../../core/samples/examples.ts";
import type { Sample } from "../../core/samples/samples.ts";

export const after = ["person", "services", "soldGlasses"];

const DAY = 86_400_000;

const sample: Sample = (context, size) => {
  const people = context
    .records(PersonSchema)
    .list()
    .filter(({ status, dependents }) => status !== "PERSON_STATUS_INACTIVE" && !dependents?.length);
  const withRole = (role: string) => people.filter(({ tags = [] }) => tags.some(({ value }) => value === role));
  const [holders, professionals] = [withRole("customer").slice(0, 6), withRole("salesman").slice(0, 3)];
  const services = context.records(ServicoSchema).list().slice(0, 5);
  if (size !== "full" || !holders.length || !professionals.length || !services.length) return;
  const { id: partnershipId = "", name: partnershipName } = context
    .records(PartnershipSchema)
    .create({ name: "Associação Comercial" });
  for (const { id: personId, name: personName } of holders)
    context.records(PartnershipContactSchema).create({ partnershipId, personId, personName });
  for (const { id: personId, name: personName } of professionals)
    context.records(PartnershipProfessionalSchema).create({ partnershipId, personId, personName });
  const agreed = services.map(({ id: serviceId, nome: serviceName, valorUnitario }) => {
    const amount = fromCents(Math.round(toCents(valorUnitario) * 0.8));
    return context.records(PartnershipServiceSchema).create({
      partnershipId,
      serviceId,
      serviceName,
      amount,
      commission: fromCents(Math.round(toCents(amount) / 2)),
    });
  });
  holders.forEach((holder, index) => {
    const professional = professionals[index % professionals.length];
    const { serviceId, serviceName, amount } = agreed[index % agreed.length];
    const createdAt = new Date(Date.now() - (holders.length - index) * 3 * DAY).toISOString();
    const order: PedidoJson = settleOrder({
      id: newId(),
      tipo: "TIPO_AUTHORIZATION",
      numero: index + 1,
      situacao: index === 1 ? "CANCELADO" : "PENDENTE",
      orgId: context.orgId,
      createdAt,
      dataHoraRegistro: createdAt,
      revisao: 1,
      pessoa: customerOf(holder),
      partnership: {
        partnershipId,
        partnershipName,
        titularId: holder.id,
        titularName: holder.name,
        titularCpfCnpj: holder.cpfCnpj,
        professionalId: professional.id,
        professionalName: professional.name,
      },
      servicos: [
        {
          id: newId(),
          servicoId: serviceId,
          servicoNome: serviceName,
          un: "UN",
          quantidade: 1,
          valorUnitario: amount,
          valorUnitarioOriginal: amount,
          numeroItem: 1,
        },
      ],
    });
    context.store.put(PedidoSchema.typeName, context.orgId, { id: order.id!, data: readMessage(PedidoSchema, order) });
    noteExample(context.orgId, order.id!, PedidoSchema.typeName);
  });
};
export default sample;
