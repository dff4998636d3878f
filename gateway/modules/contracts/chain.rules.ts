/** Deleting and restoring single cycles of a contract: the cycle before a deleted one becomes the latest again, and is renewed. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { paidCents } from "../../../src/modules/orders/shared/totals.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { followRecords } from "../../core/records.ts";
import { sentNotes } from "../orders/shared/cancel.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { withDueDate, withoutDueDate } from "./facts.ts";
import { settleContract } from "./shared/contract.ts";
import { cyclesOf } from "./shared/cycles.ts";
import { renewedTypes } from "./shared/renewal.ts";

/** Whether the contract goes on, as its latest cycle says. */
const stateOf = ({ contract: { status, statusReason, statusChangedAt } = {} }: PedidoJson): ContractJson => ({
  status,
  statusReason,
  statusChangedAt,
});

/**
 * Points a cycle to the one that follows it. Without a next one, id and number become empty
 * strings, and so it counts as the latest. The status changes only if a state is given; members of
 * it that are undefined overwrite the stored ones too.
 */
const link = (context: Context, { id = "" }: PedidoJson, next?: PedidoJson, state: ContractJson = {}): void =>
  void changeOrder(
    context,
    id,
    (stored) => ({
      ...stored,
      contract: {
        ...stored.contract,
        ...state,
        recurrenceCreatedId: next?.id ?? "",
        recurrenceCreatedNumber: next ? String(next.numero) : "",
      },
    }),
    { right: null },
  );

/** The first cycle after a deleted one that still exists. */
function heirOf(context: Context, gone: string): PedidoJson | undefined {
  // Links that form a ring end the search at the first id seen twice, instead of running for ever.
  const seen = new Set<string>();
  for (let id = gone; id && !seen.has(id);) {
    seen.add(id);
    const found = orders(context).find(id);
    if (found) return found;
    // A deleted record is still in the raw store, with its link. If 1, 2 and 3 follow each other
    // and 2 is deleted, the search from 2 reads that link and answers 3.
    const deleted = context.store.get(PedidoSchema.typeName, context.orgId, id)?.data as PedidoJson | undefined;
    id = deleted?.contract?.recurrenceCreatedId ?? "";
  }
  return undefined;
}

/** Puts a restored cycle back in its place, unless the one before it was renewed meanwhile. */
function comeBack(context: Context, order: PedidoJson): void {
  const { id = "", tipo, origemId = "", contract = {} } = order;
  const next = contract.recurrenceCreatedId ?? "";
  // The cycle after this one may have been deleted while this one was away, so the link moves on
  // to the first that is left, or is emptied.
  if (next && !orders(context).find(next)) link(context, order, heirOf(context, next));
  if (contract.takenBack || (tipo !== "TIPO_CONTRACT" && order.situacao === "CANCELADO")) return;
  const before = contract.renewalNumber ? orders(context).find(origemId) : undefined;
  const merged = orders(context).list({ match: { tipo, mesclagemId: id, situacao: "USADO EM MESCLAGEM" } });
  for (const cycle of [...(before ? [before] : []), ...merged]) {
    const known = cycle.contract?.recurrenceCreatedId ?? "";
    if (known === id) continue;
    const heir = known ? orders(context).find(known) : undefined;
    // The cycle before may point past the restored one to its own successor: after 2 was deleted,
    // 1 points to 3, and 2 fits in between again. If 1 was renewed into a new 4 instead, putting 2
    // back would leave two successors, so it is refused.
    if (heir && heir.id !== next)
      throw new Refusal(
        409,
        "CICLO_RENOVADO",
        `${documentLabel(order)} não volta: ${documentLabel(cycle)} já foi renovado em ${documentLabel(heir)}.`,
      );
    link(context, cycle, order);
  }
  // While this cycle was deleted, the one before it was the latest and held the contract's status.
  // The status moves back with the place at the end.
  if (before && !next) link(context, order, undefined, stateOf(before));
  if (tipo === CONTRACT && contract.dueDate)
    settleContract(context, order, ({ facts, cycles }) => {
      const own = cycles.find(({ orderId }) => orderId === id);
      return own?.state === "open" ? withDueDate(facts, own, dayOf(contract.dueDate!)) : facts;
    });
}

followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== PedidoSchema.typeName || (action !== "DELETE" && action !== "RESTORE")) return;
  const order = store.get(typeName, org, id)?.data as PedidoJson | undefined;
  if (!order || !renewedTypes().includes(order.tipo ?? "")) return;
  const context = new Context(store, { orgId: org });
  if (action === "RESTORE") return comeBack(context, order);
  const before = orders(context).list({ match: { tipo: order.tipo, "contract.recurrenceCreatedId": id } });
  const heir = heirOf(context, id);
  // With an heir only the link moves, for the heir carries the status. Without one, the cycle
  // before becomes the latest and takes over the status of the deleted one. Several cycles can
  // point here, as merged ones do.
  for (const cycle of before) link(context, cycle, heir, heir ? {} : stateOf(order));
  const [other] = order.tipo === CONTRACT ? cyclesOf(context, order) : [];
  // The replacing cycle has the usual due date. Between others there is none, and they keep their days.
  if (other)
    settleContract(context, other, ({ facts }) =>
      heir ? facts : withoutDueDate(facts, order.contract?.renewalNumber ?? 0),
    );
});

joinSales("contractCustomers", {
  /** When the customer of a cycle is corrected, the next open cycle gets him too. */
  stored: (context, { contract, pessoa }, before) => {
    const former = before?.pessoa?.id;
    const next = contract?.recurrenceCreatedId ? orders(context).find(contract.recurrenceCreatedId) : undefined;
    // The next cycle follows only while it still has the former customer; one that was given to
    // somebody else keeps him.
    if (!former || !pessoa?.id || pessoa.id === former || next?.pessoa?.id !== former) return;
    if (next.situacao === "PENDENTE" && !paidCents(next) && !sentNotes(next).length)
      changeOrder(context, next.id!, (stored) => ({ ...stored, pessoa }), { right: null });
  },
});

/** Repairs contracts whose next cycle was deleted unnoticed, so that they are renewed again. */
export function closeGaps(context: Context): void {
  // All ids are gathered before a link is judged, since a cycle may be listed ahead of its
  // successor.
  const ids = new Set<string>();
  const links: [id: string, next: string][] = [];
  for (const { id = "", contract } of orders(context).parts(["id", "contract"], { match: { tipo: renewedTypes() } })) {
    ids.add(id);
    if (contract?.recurrenceCreatedId) links.push([id, contract.recurrenceCreatedId]);
  }
  for (const [id, next] of links)
    if (!ids.has(next)) context.transaction(() => link(context, orders(context).get(id), heirOf(context, next)));
}
