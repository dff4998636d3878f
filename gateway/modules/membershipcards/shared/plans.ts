/** Which contracts and cards are of one plan: they have a service in common, or were taken for the same benefit agreement. */
import { PartnershipSchema, type PartnershipJson } from "#schema/partnership/partnership_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { CARD } from "../../../../src/modules/membershipcards/shared/cards.ts";
import type { Context } from "../../../core/context.ts";
import { firstIdOf } from "../../contracts/shared/cycles.ts";
import { orders } from "../../orders/shared/orders.ts";

/** An agreement with its partner's record, which has the customers' permissions. */
export interface Agreement {
  partnership: PartnershipJson;
  person: PersonJson;
}

export const isActive = ({ status }: PersonJson): boolean => status !== "PERSON_STATUS_INACTIVE";

export const agreements = (context: Context): Agreement[] =>
  context
    .records(PartnershipSchema)
    .list({ conditions: [{ fieldName: "personId", operator: "NOT_NULL" }] })
    .flatMap((partnership) => {
      const person =
        partnership.inactive || !partnership.personId
          ? undefined
          : context.records(PersonSchema).find(partnership.personId);
      return person && isActive(person) ? [{ partnership, person }] : [];
    });

const TAKEN_FOR = "gateway.AgreementContract";
const hasService = ({ servicos = [] }: PedidoJson, serviceId = ""): boolean =>
  Boolean(serviceId) && servicos.some(({ servicoId }) => servicoId === serviceId);

const takenId = ({ partnership }: Agreement, order: PedidoJson) => `${partnership.id} ${firstIdOf(order)}`;

/** Whether a contract was made for the agreement. It stays so even if another service is sold for it later. */
export const isTakenFor = ({ store, orgId }: Context, agreement: Agreement, order: PedidoJson): boolean =>
  hasService(order, agreement.person.contractServiceId) ||
  hasService(order, store.get(TAKEN_FOR, orgId, takenId(agreement, order))?.data.serviceId as string | undefined);

export function noteTaken({ store, orgId }: Context, agreement: Agreement, order: PedidoJson): void {
  const [id, serviceId] = [takenId(agreement, order), agreement.person.contractServiceId];
  if (hasService(order, serviceId) && store.get(TAKEN_FOR, orgId, id)?.data.serviceId !== serviceId)
    store.put(TAKEN_FOR, orgId, { id, data: { serviceId } });
}

/** Tells which documents have the same plan as this one. */
export function samePlan(context: Context, order: PedidoJson): (other: PedidoJson) => boolean {
  const served = agreements(context).filter((agreement) => isTakenFor(context, agreement, order));
  return (other) =>
    Boolean(order.servicos?.some(({ servicoId }) => hasService(other, servicoId))) ||
    served.some((agreement) => isTakenFor(context, agreement, other));
}

const contractsOf = (context: Context, personId: string): PedidoJson[] =>
  orders(context).list({
    match: { tipo: ["TIPO_CONTRACT", CARD], "pessoa.id": personId, situacao: ["PENDENTE", "FECHADO"] },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: 50,
  });

/** The customer's contracts for an agreement, newest first. */
export const takenFor = (context: Context, agreement: Agreement, personId: string): PedidoJson[] =>
  contractsOf(context, personId).filter((order) => isTakenFor(context, agreement, order));

/** The customer's contracts for a service. */
export const contractsFor = (context: Context, personId: string, servicoId: string): PedidoJson[] =>
  contractsOf(context, personId).filter(samePlan(context, { servicos: [{ servicoId }] }));
