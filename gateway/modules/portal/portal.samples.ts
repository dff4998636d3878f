/** Sample of an open portal with accounts in every state. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { readMessage } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { createOrder } from "../orders/shared/orders.ts";
import { createAccount } from "./accounts.ts";
import { makePerson } from "./samplePeople.ts";
import { bookPastPayments } from "../orders/shared/pastPayments.ts";

/**
 * The sample reads the config, people and "ped" orders, so it relies on these being there before
 * it runs.
 */
export const after = ["config", "person", "soldDocuments"];
export const demoOnly = true;

/**
 * Each entry is given to one buyer, in this order, and the length of the list caps how many buyers
 * get an account.
 */
const states = ["invited", "invited", "waiting", "blocked", "inactive"];

/** A customer who has paid a part of her order, and has not opened her invitation yet. */
function makeDebtor(context: Context): void {
  const person = makePerson(context, "Marina Teles", "371604825");
  createAccount(context, person);
  const order = createOrder(context, {
    tipo: "ped",
    pessoa: customerOf(person),
    servicos: [
      {
        id: newId(),
        servicoNome: "Cesta de café da manhã",
        un: "UN",
        quantidade: 1,
        valorUnitario: 121.5,
        valorUnitarioOriginal: 121.5,
        numeroItem: 1,
      },
    ],
  });
  const { createdAt } = order;
  // The order is worth 1 × 121.5 and 60 is paid, so 61.5 stays open.
  const paid = settleOrder({
    ...order,
    pagamentos: [
      {
        id: newId(),
        situacao: "EFETIVADO",
        formaPagamentoNome: "Dinheiro",
        tipoPagamento: "DINHEIRO",
        valorPago: 60,
        valorLiquido: 60,
        numeroParcelas: 1,
        createdAt,
        updatedAt: createdAt,
      },
    ],
  });
  // Stored under the id that createOrder gave, so the order and its booked payments come from the
  // same settled object.
  context.store.put(PedidoSchema.typeName, context.orgId, { id: order.id!, data: readMessage(PedidoSchema, paid) });
  bookPastPayments(context, paid);
}

const sample: Sample = (context, size) => {
  const config = context.records(ConfigSchema).find(context.orgId);
  if (size !== "full" || !config) return;
  const org = context.orgs.get(context.orgId);
  context.orgs.update(context.orgId, { ...org, portalSlug: org.portalSlug || "clientes" });
  // The spreads keep the other settings, but socialLinks is replaced as a whole.
  context.records(ConfigSchema).update(context.orgId, {
    ...config,
    portalSettings: {
      ...config.portalSettings,
      enabled: true,
      allowSelfRegistration: true,
      loginMessage: "Acompanhe seus pedidos e pague suas contas.",
      socialLinks: { whatsapp: "(31) 98888-7777", instagram: "instagram.com/serraazul" },
    },
  });
  makeDebtor(context);
  // Customers with documents to show in the portal.
  const buyers = new Set<string>();
  // Goes through the 60 newest orders; the set drops repeated customers and keeps the one with the
  // latest order first.
  for (const { pessoa } of context
    .records(PedidoSchema)
    .list({ match: { tipo: "ped" }, orderBy: [{ fieldName: "createdAt", direction: "DESC" }], limit: 60 }))
    if (pessoa?.id) buyers.add(pessoa.id);
  let made = 0;
  for (const id of buyers) {
    const person = context.records(PersonSchema).find(id);
    // Once made reaches 5 there is no state left to give, so the remaining buyers are passed over.
    if (!person || made === states.length) continue;
    try {
      // Only the blocked account also carries the status it had before the block.
      createAccount(context, person, {
        status: states[made],
        ...(states[made] === "blocked" && { statusBeforeBlock: "active" }),
      });
      // Counts only accounts that were created, so a refused buyer uses up no state: if the third
      // buyer is refused while made is 2, the fourth is tried with "waiting".
      made++;
    } catch (failure) {
      // The person has no e-mail address: skip it.
      if (!(failure instanceof Refusal)) throw failure;
    }
  }
};
export default sample;
