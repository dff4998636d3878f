/** Payments of debts that were entered wrongly, and are put right on a later day. */
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import type { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { drawnAt } from "../../../core/records.ts";
import { around } from "./balances.ts";
import { freeMoment } from "./booking.ts";
import { isStanding } from "./movements.ts";

/** Cash that is taken back comes out of a drawer today, whatever was meant. */
const isOfDrawer = ({ gaveta, turnoId }: MovimentoCaixaJson): boolean => Boolean(gaveta || turnoId);

/**
 * Who takes back a payment of an earlier day and enters another one for that day, whichever first, has put a mistake right: the bank gives nothing
 * back today, and neither that month has paid twice, nor this one earned it. `id`: the movement of either payment.
 */
export function moveBackToMistake(context: Context, id = ""): void {
  const movements = context.records(MovimentoCaixaSchema);
  const own = movements.find(id);
  const day = own && dayOf(own.createdAt!);
  if (!day || day >= today() || isOfDrawer(own)) return;
  const isMine = ({ userId }: MovimentoCaixaJson) => userId === context.caller.user?.id;
  const others = movements
    .list({ match: { source: "TITULO" }, conditions: around([own.createdAt!], 1) })
    .filter(
      (one) =>
        one.id !== id &&
        dayOf(one.createdAt!) === day &&
        (one.valor === own.valor || one.sourceId === own.sourceId) &&
        !one.reversesId,
    );
  const isEnteredNow = (one: MovimentoCaixaJson) =>
    isStanding(one) && isMine(one) && dayOf(new Date(drawnAt(one.id!)).toISOString()) === today();
  const undone = own.reversedById ? (others.some(isEnteredNow) ? [own] : []) : others;
  const counters = undone.flatMap(({ reversedById }) => movements.find(reversedById ?? "") ?? []);
  const counter = counters.find((one) => dayOf(one.createdAt!) === today() && isMine(one) && !isOfDrawer(one));
  if (!counter) return;
  const createdAt = freeMoment(context, counter.caixa!, own.createdAt);
  const data = { ...counter, createdAt, competence: createdAt } as JsonObject;
  context.store.put(MovimentoCaixaSchema.typeName, context.orgId, { id: counter.id!, data });
}
