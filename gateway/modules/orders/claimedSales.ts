/**
 * Commissions that nobody misses: the sale had no seller, or one who does not use the system. Whoever sets commissions reads once a
 * day who earns them by now.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { COMMISSION_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import type { Version } from "../../core/store.ts";
import { goalsNow } from "../people/shared/goalSellers.ts";
import { usersOf } from "../people/shared/sellers.ts";
import { linesOf, type Gain } from "./replacedLines.ts";
import { orders, personOf } from "./shared/orders.ts";

const DAY = 86_400_000;

const claimed = defineEvent({
  key: "vendas.vendedor.assumida",
  name: "Vendas sem vendedor que alguém assumiu",
  description:
    "Quem passou a ganhar comissão, ou a cumprir sua meta, com vendas de colegas ou da loja que não tinham vendedor, e de quanto",
  group: "vendas",
  permission: COMMISSION_RIGHT,
});

/** Who acts for the earner here. */
const handsOf = (context: Context, earner: string) =>
  new Set<string | undefined>(["", undefined, context.user.id, ...usersOf(context, earner)]);

/**
 * Whether somebody else has done a part of the work: has moved its stage, entered what it took or written what he found. Whoever
 * takes in the order writes it, too, and enters what was asked for.
 */
function isDoneByOthers(context: Context, order: PedidoJson, earner: string): boolean {
  const own = handsOf(context, earner);
  const stages = order.events?.filter(({ type }) => type === "PEDIDO_EVENT_TYPE_STAGE_CHANGED") ?? [];
  const workers = [...stages, ...linesOf(order)].map(({ userId }) => userId).filter((id) => id !== order.userId);
  const versions = orders(context).versions(order.id!);
  const finding = versions.findLast(({ data }) => (data as PedidoJson).os?.parecerTecnico);
  return [finding?.userId, ...workers].some((id) => !own.has(id));
}

const isTechnician = ({ os, servicos = [] }: PedidoJson, earner: string): boolean =>
  [os?.responsavelTecnicoId, ...servicos.map(({ tecnicoId }) => tecnicoId)].includes(earner);

/** Whoever does the work takes it when it comes, or others have named him as its technician. */
function isClaimedLate(context: Context, { id = "", createdAt = "" }: PedidoJson, earner: string): boolean {
  const own = handsOf(context, earner);
  const dayAgo = new Date(Date.now() - DAY).toISOString();
  const isNamed = ({ at, userId, data }: Version) =>
    isTechnician(data as PedidoJson, earner) && (at < dayAgo || !own.has(userId));
  return createdAt < dayAgo && !orders(context).versions(id).some(isNamed);
}

/**
 * Names who earns, and whoever has given it to him. Service orders wait for whoever does the work: what was nobody's there, and
 * nobody else has begun, is taken from nobody.
 */
export function tellClaimed(context: Context, order: PedidoJson, all: readonly Gain[]): void {
  const { user } = context;
  const isTaken = ({ earner, former }: Gain) => Boolean(former) || isDoneByOthers(context, order, earner);
  const isRepair = order.tipo === "os";
  const gains = isRepair ? all.filter((gain) => isTaken(gain) || isClaimedLate(context, order, gain.earner)) : all;
  if (!gains.length || context.can(COMMISSION_RIGHT)) return;
  for (const [earner, own] of Map.groupBy(gains, (gain) => gain.earner)) {
    const total = (member: "commission" | "sold") => own.reduce((sum, gain) => sum + gain[member], 0);
    const [commission, sold] = [total("commission"), total("sold")];
    const [userId = earner] = usersOf(context, earner);
    const by = context.users.find(userId) ?? { id: earner, name: personOf(context, earner)?.name };
    const what = documentLabel(order) + (userId === user.id ? "" : `, por ${user.name}`);
    // The cashier rings up, and whoever has served the customer puts his name to it afterwards.
    // Some put down only when they have finished that they are the technician.
    const callsNobody = isRepair && isTechnician(order, earner) && !own.some(isTaken);
    const entry = { what, by, actionUrl: documentPath(order), isUsual: true, callsNobody };
    const [amount, of] = commission
      ? [commission, "de comissão em vendas que não tinham vendedor"]
      : [goalsNow(context)(earner) ? sold : 0, "para a própria meta em vendas que não tinham vendedor"];
    tellOfDay(context, claimed, of, { ...entry, amount });
  }
}
