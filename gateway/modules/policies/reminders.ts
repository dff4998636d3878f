/** Reminders of what a customer may want to buy again: one for each sold line that has an interval. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import {
  RepurchaseSchema,
  type RepurchaseEventJson,
  type RepurchaseJson,
  type RepurchaseStatusJson,
} from "#schema/pedido/repurchase_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { messagePhone } from "../../../src/modules/people/shared/billedAddress.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import type { Records } from "../../core/records.ts";
import { orders } from "../orders/shared/orders.ts";
import { partsOf } from "../orders/shared/separate.ts";

const DAY = 86_400_000;

export const reminders = (context: Context): Records<typeof RepurchaseSchema> => context.records(RepurchaseSchema);
export const reminderId = (orderId: string, lineId: string): string => `${orderId}-${lineId}`;

/** Whether a reminder may still go out. */
export const isOpen = ({ status }: RepurchaseJson): boolean =>
  status === "REPURCHASE_STATUS_PENDING" || status === "REPURCHASE_STATUS_FAILED";

export function keep(
  context: Context,
  reminder: RepurchaseJson,
  changes: RepurchaseJson,
  event?: Pick<RepurchaseEventJson, "title" | "detail">,
): RepurchaseJson {
  const history = event ? [...(reminder.history ?? []), { at: new Date().toISOString(), ...event }] : reminder.history;
  return reminders(context).update(reminder.id!, { ...reminder, ...changes, history }, { version: false });
}

const end = (
  context: Context,
  reminder: RepurchaseJson,
  status: RepurchaseStatusJson,
  endedById: string,
  detail: string,
) =>
  keep(
    context,
    reminder,
    { status, endedById, detail },
    { title: status === "REPURCHASE_STATUS_REPURCHASED" ? "Lembrete encerrado" : "Lembrete cancelado", detail },
  );

const isStillSold = (context: Context, { orderId = "" }: RepurchaseJson): boolean =>
  orders(context).find(orderId)?.situacao === "FECHADO";

/** Reopens reminders that a later sale had ended, if that is cancelled. Those whose own sale has ended stay closed. */
export function reviveReminders(context: Context, endedById: string): void {
  for (const reminder of reminders(context).list({ match: { endedById } })) {
    if (!isStillSold(context, reminder)) {
      keep(context, reminder, { status: "REPURCHASE_STATUS_DISMISSED", endedById: reminder.orderId });
      continue;
    }
    keep(
      context,
      reminder,
      { status: "REPURCHASE_STATUS_PENDING", endedById: "", detail: "" },
      { title: "Lembrete reativado", detail: "O que o encerrou foi desfeito" },
    );
  }
}

interface SoldLine {
  id: string;
  itemId: string;
  itemName: string;
  service: boolean;
  quantity: number;
  total: number;
  days: number;
  remindAt?: string;
  /** What a package of services brought along, such as the filter of an oil change. */
  partIds?: string[];
}

const fromProduct = (line: PedidoProdutoJson): SoldLine => ({
  id: line.id!,
  itemId: productIdOf(line),
  itemName: line.nome ?? "",
  service: false,
  quantity: Number(line.quantidade ?? 0),
  total: Number(line.valorTotal ?? 0) - Number(line.descontoRateado ?? 0),
  days: Number(line.recompraDias ?? 0),
  remindAt: line.recompraEm,
});
const fromService = (line: PedidoServicoJson): SoldLine => ({
  id: line.id!,
  itemId: line.servicoId ?? "",
  itemName: line.servicoNome ?? "",
  service: true,
  quantity: Number(line.quantidade ?? 0),
  total: Number(line.total ?? 0) - Number(line.descontoRateado ?? 0),
  days: Number(line.recompraDias ?? 0),
  remindAt: line.recompraEm,
  partIds: line.composicao?.map(({ itemId = "" }) => itemId),
});
export const soldLines = ({ produtos = [], servicos = [] }: PedidoJson): SoldLine[] => [
  ...produtos.map(fromProduct),
  ...servicos.map(fromService),
];

/** The customer's current contacts: a number that he gave up may belong to somebody else. */
function contactsOf(context: Context, customerId = "", known: Contacts = {}): Contacts {
  const person = customerId ? context.records(PersonSchema).find(customerId) : undefined;
  // A deleted customer gets no messages.
  if (customerId && !person) return { customerPhone: "", customerEmail: "" };
  const { contacts = [] } = person ?? {};
  const [phone, email] = [messagePhone(contacts), contacts.find((one) => one.email)?.email];
  return phone || email ? { customerPhone: phone ?? "", customerEmail: email ?? "" } : known;
}
type Contacts = Pick<RepurchaseJson, "customerPhone" | "customerEmail">;

export const withContacts = (context: Context, reminder: RepurchaseJson): RepurchaseJson =>
  isOpen(reminder) ? { ...reminder, ...contactsOf(context, reminder.customerId, reminder) } : reminder;

const hasCustomer = ({ pessoa }: PedidoJson): boolean => Boolean(pessoa?.id || pessoa?.cpfCnpj || pessoa?.nome?.trim());

/** The car or machine that a line was for, by its plate or serial number: in a joint order, each part may be about another one. */
function machineOf(context: Context, order: PedidoJson | undefined, lineId = ""): string {
  const { os, postoPlaca } = order ?? {};
  const parts = order && lineId ? partsOf(context, order) : [];
  const own = parts.find(({ part }) => soldLines(part).some(({ id }) => id === lineId))?.part.os?.numeroSerie;
  return (own || os?.numeroSerie || postoPlaca || "").replace(/[^0-9a-z]/gi, "").toUpperCase();
}

/** Whether both may be the same thing: a fleet buys the same service for each of its cars. */
const isSameMachine = (one: string, other: string): boolean => !one || !other || one === other;

/** Creates the reminders of a closed sale, and ends earlier ones for the same items. */
export function remindOf(context: Context, order: PedidoJson): void {
  if (documentType(order.tipo).isOffer || !hasCustomer(order)) return;
  const { id: orderId = "", pessoa = {} } = order;
  const lines = soldLines(order);
  const contacts = lines.some(({ days }) => days > 0)
    ? contactsOf(context, pessoa.id, { customerPhone: pessoa.telefone, customerEmail: pessoa.email })
    : {};
  if (pessoa.id) {
    for (const earlier of reminders(context).list({
      match: { customerId: pessoa.id, status: ["REPURCHASE_STATUS_PENDING", "REPURCHASE_STATUS_FAILED"] },
    })) {
      const again =
        earlier.itemId && earlier.orderId !== orderId
          ? lines.filter(({ itemId, partIds = [] }) => [itemId, ...partIds].includes(earlier.itemId!))
          : [];
      if (!again.length) continue;
      const machine = machineOf(context, orders(context).find(earlier.orderId!), earlier.lineId);
      if (again.some(({ id }) => isSameMachine(machine, machineOf(context, order, id))))
        end(context, earlier, "REPURCHASE_STATUS_REPURCHASED", orderId, `Comprou de novo: ${documentLabel(order)}`);
    }
  }
  // Who has a contract gets it again without asking.
  const comesAgain = order.tipo === CONTRACT && !order.contract?.autoRenewDisabled;
  const wanted = lines.filter(({ days, quantity }) => !comesAgain && days > 0 && quantity > 0);
  for (const own of reminders(context).list({ match: { orderId } }))
    if (!wanted.some(({ id }) => id === own.lineId)) reminders(context).remove(own.id!);
  const purchasedAt = order.dataHoraRegistro || order.createdAt || new Date().toISOString();
  for (const line of wanted) {
    const id = reminderId(orderId, line.id);
    const facts: RepurchaseJson = {
      orderId,
      orderType: order.tipo,
      orderNumber: order.numero,
      lineId: line.id,
      itemId: line.itemId,
      itemName: line.itemName,
      service: line.service,
      quantity: line.quantity,
      total: line.total,
      customerId: pessoa.id,
      customerName: pessoa.nome,
      ...contacts,
      purchasedAt,
      days: line.days,
      status: "REPURCHASE_STATUS_PENDING",
      remindAt: line.remindAt || new Date(Date.parse(purchasedAt) + line.days * DAY).toISOString(),
    };
    const known = reminders(context).find(id);
    if (known && (known.customerId || "") === (pessoa.id || "")) {
      // The sale was closed again after being reopened: update the reminder, but keep a postponed date.
      if (known.endedById === orderId)
        keep(context, known, {
          ...facts,
          ...(known.postponedDays && { remindAt: known.remindAt }),
          endedById: "",
          detail: "",
        });
      continue;
    }
    // Remove the former customer's reminder, with its history.
    if (known) reminders(context).remove(id);
    reminders(context).create(facts, id);
  }
}

/** Ends the reminders of a cancelled or reopened sale. */
export function forgetOrder(context: Context, order: PedidoJson): void {
  reviveReminders(context, order.id!);
  const detail = order.situacao === "CANCELADO" ? "A venda foi cancelada" : "A venda foi reaberta";
  for (const reminder of reminders(context).list({ match: { orderId: order.id } })) {
    if (isOpen(reminder)) end(context, reminder, "REPURCHASE_STATUS_DISMISSED", order.id!, detail);
  }
}

/** Moves reminders to the new customer of a sale. */
export function passReminders(context: Context, order: PedidoJson): void {
  reviveReminders(context, order.id!);
  for (const reminder of reminders(context).list({ match: { orderId: order.id } }))
    if (isOpen(reminder)) reminders(context).remove(reminder.id!);
  remindOf(context, order);
}

/** Ends reminders for returned goods. */
export function endReturned(
  context: Context,
  returnId: string,
  orderId: string,
  lineIds: readonly string[],
  label: string,
): void {
  for (const lineId of lineIds) {
    const reminder = reminders(context).find(reminderId(orderId, lineId));
    if (reminder && isOpen(reminder)) end(context, reminder, "REPURCHASE_STATUS_DISMISSED", returnId, label);
  }
}

export interface Suggestion {
  days: number;
  perQuantity: boolean;
  daysPerUnit: number;
}

/** Suggests the interval for an item: from the customer's third purchase on, by the quantities and dates of the earlier ones. */
export function suggestDays(
  context: Context,
  customerId: string,
  itemId: string,
  service: boolean,
  quantity: number,
): Suggestion {
  const none = { days: 0, perQuantity: false, daysPerUnit: 0 };
  if (!customerId || !itemId) return none;
  const field = service ? "servicos[*].servicoId" : "produtos[*].produtoId";
  const sales = orders(context).list({
    match: { "pessoa.id": customerId, situacao: "FECHADO", tipo: ["ped", "os"] },
    conditions: [{ fieldName: field, operator: "EQUALS", value: itemId }],
    orderBy: [{ fieldName: "dataHoraRegistro", direction: "DESC" }],
    limit: 20,
  });
  const machine = machineOf(context, sales[0]);
  const own = sales.filter((order) => isSameMachine(machine, machineOf(context, order)));
  const bought = own.map((order) => ({
    at: Date.parse(order.dataHoraRegistro || order.createdAt!),
    units: soldLines(order)
      .filter(
        (line) =>
          line.itemId === itemId || order.produtos?.some(({ id, produtoId }) => id === line.id && produtoId === itemId),
      )
      .reduce((sum, line) => sum + line.quantity, 0),
  }));
  const days = new Set(bought.map(({ at }) => new Date(at).toDateString()));
  if (bought.length < 3 || days.size < 2) return none;
  const units = bought.slice(1).reduce((sum, purchase) => sum + purchase.units, 0);
  const span = Math.round((bought[0].at - bought.at(-1)!.at) / DAY);
  if (units <= 0 || span <= 0) return none;
  const daysPerUnit = Math.round((span / units) * 100) / 100;
  return { days: Math.max(1, Math.round(daysPerUnit * (quantity || 1))), perQuantity: true, daysPerUnit };
}
