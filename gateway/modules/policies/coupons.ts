/** Coupons: finds them by code, and counts their uses, one for each order, up to their limit. */
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import {
  CouponUsageSchema,
  DescontoSchema,
  type CouponUsageJson,
  type DescontoJson,
} from "#schema/desconto/desconto_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { demandPatience, noteFailure } from "../../core/access/attempts.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { Records } from "../../core/records.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { orders } from "../orders/shared/orders.ts";
import { mayBePaid } from "../pos/shared/openCharges.ts";
import { isActive, isCoupon } from "./discountRules.ts";

const uses = (context: Context): Records<typeof CouponUsageSchema> => context.records(CouponUsageSchema);
const useId = (ruleId: string, orderId: string) => `${ruleId}-${orderId}`;

export const normalCode = (code = ""): string => code.trim().toUpperCase();

export const couponByCode = (context: Context, code: string): DescontoJson | undefined =>
  normalCode(code)
    ? context
        .records(DescontoSchema)
        .list({ match: { "coupon.code": normalCode(code) } })
        .find((rule) => isCoupon(rule) && isActive(rule))
    : undefined;

/** Finds a coupon by its code. Wrong codes are rate-limited, since they could be guessed. */
export function demandCoupon(context: Context, code: string): DescontoJson {
  const name = `coupon ${context.orgId} ${context.caller.user?.id ?? context.caller.ip ?? ""}`;
  demandPatience(name);
  const rule = couponByCode(context, code);
  if (!rule) {
    noteFailure(name);
    throw invalid(`O cupom "${code.trim()}" não existe ou não vale mais.`, "pedido.cupomCodigo");
  }
  return rule;
}

export interface Buyer {
  orderId: string;
  clientId?: string;
  clientCpfCnpj?: string;
  /** Ids of documents that became this one, whose use of the coupon counts as its own. */
  earlier?: readonly string[];
}

const isSameDocument = (use: CouponUsageJson, cpfCnpj?: string) =>
  onlyCpfCnpj(use.clientCpfCnpj) === onlyCpfCnpj(cpfCnpj);
const isSameClient = (use: CouponUsageJson, { clientId, clientCpfCnpj }: Buyer) =>
  Boolean(
    (clientId && use.clientId === clientId) || (onlyCpfCnpj(clientCpfCnpj) && isSameDocument(use, clientCpfCnpj)),
  );

/** Carts with an open Pix code or boleto: the buyer was promised their price until the charge ends. */
export function promisedCarts(context: Context): PedidoJson[] {
  const open = context
    .records(TransactionSchema)
    .list({ match: { status: "TRANSACTION_STATUS_PENDING" } })
    .filter(mayBePaid);
  return [...new Set(open.map(({ originId }) => originId ?? ""))].flatMap((id) => {
    const order = orders(context).find(id);
    return order?.tipo === "cart" ? order : [];
  });
}

/** Uses reserved by carts with an open charge. */
const heldUses = (context: Context, rule: DescontoJson): CouponUsageJson[] =>
  promisedCarts(context)
    .filter(({ cupomAplicado }) => cupomAplicado?.cupomId === rule.id)
    .map(({ id, pessoa }) => ({ orderId: id, clientId: pessoa?.id, clientCpfCnpj: pessoa?.cpfCnpj }));

/** Whom a coupon waits for: at the till the salesman names the customer, in the store the visitor himself. */
export const askForCustomer = ({ caller }: Context): string =>
  caller.user ? "Informe o cliente" : "Informe o seu CPF ao finalizar a compra";

/** Why the buyer cannot use the coupon any more; empty if he can. */
export function usedUp(context: Context, rule: DescontoJson, buyer: Buyer): string {
  const { code, usageLimit = 0, usageLimitPerCustomer = 0 } = rule.coupon ?? {};
  if (!usageLimit && !usageLimitPerCustomer) return "";
  // A use that was counted for this buyer and order stays valid.
  const counted = uses(context).find(useId(rule.id!, buyer.orderId));
  if (counted && (counted.clientId ?? "") === (buyer.clientId ?? "") && isSameDocument(counted, buyer.clientCpfCnpj))
    return "";
  const own = new Set([buyer.orderId, ...(buyer.earlier ?? [])]);
  const others = [...uses(context).list({ match: { descontoId: rule.id } }), ...heldUses(context, rule)].filter(
    ({ orderId }) => !own.has(orderId!),
  );
  if (usageLimit && others.length >= usageLimit) return `O cupom ${code} já foi usado todas as vezes que podia.`;
  if (!usageLimitPerCustomer) return "";
  if (!buyer.clientId && !onlyCpfCnpj(buyer.clientCpfCnpj))
    return `${askForCustomer(context)} para usar o cupom ${code}.`;
  return others.filter((use) => isSameClient(use, buyer)).length >= usageLimitPerCustomer
    ? `Este cliente já usou o cupom ${code} todas as vezes que podia.`
    : "";
}

type Use = Pick<CouponUsageJson, "orderNumber" | "orderValue" | "discountValue">;

/** Counts the use of a coupon by an order, once; further calls update the amounts. Promised uses count even beyond the limit. */
export function countUse(
  context: Context,
  rule: DescontoJson,
  buyer: Buyer,
  use: Use,
  isPromised = false,
): CouponUsageJson {
  const reason = isPromised ? "" : usedUp(context, rule, buyer);
  if (reason) throw invalid(reason, "pedido.cupomCodigo");
  for (const earlier of buyer.earlier ?? []) releaseUse(context, rule.id!, earlier);
  const id = useId(rule.id!, buyer.orderId);
  const { orderId, clientId, clientCpfCnpj } = buyer;
  const record = { descontoId: rule.id, orderId, clientId, clientCpfCnpj, ...use };
  const known = uses(context).find(id);
  if (!known) return uses(context).create({ ...record, usedAt: new Date().toISOString() }, id);
  return uses(context).update(id, { ...record, usedAt: known.usedAt }, { version: false });
}

export const hasUse = (context: Context, ruleId: string, orderId: string): boolean =>
  Boolean(uses(context).find(useId(ruleId, orderId)));

export function releaseUse(context: Context, ruleId: string, orderId: string): boolean {
  if (!hasUse(context, ruleId, orderId)) return false;
  uses(context).remove(useId(ruleId, orderId));
  return true;
}

/** Adds the number and the history of uses, which are stored separately. */
export function withUses(context: Context, rule: DescontoJson, { history = true } = {}): DescontoJson {
  if (!rule.coupon || !rule.id) return rule;
  const match = { descontoId: rule.id };
  const usageHistory = history
    ? uses(context).list({ match, orderBy: [{ fieldName: "usedAt", direction: "DESC" }], limit: 500 })
    : [];
  return { ...rule, coupon: { ...rule.coupon, usageCount: uses(context).count({ match }), usageHistory } };
}

/** Ids of the documents from which this one was made: the quote that it converts, or merged orders. */
export const earlierDocuments = (
  { id, origem, origemId, pedidosVinculados = [] }: PedidoJson,
  read: (id: string) => PedidoJson | undefined,
): string[] => {
  const quote = origem === "orcamento" && origemId ? read(origemId) : undefined;
  const fromQuote =
    quote?.tipo === "orc" && (!quote.convertidoParaId || quote.convertidoParaId === id) ? [quote.id!] : [];
  const merged = pedidosVinculados.flatMap(({ pedidoId = "" }) =>
    read(pedidoId)?.mesclagemId === id ? [pedidoId] : [],
  );
  return [...fromQuote, ...merged];
};
