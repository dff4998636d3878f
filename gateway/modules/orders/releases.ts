/** Discounts and prices outside the limits: who must agree, and what an agreement covers. */
import { ApprovalSchema, type ApprovalJson } from "#schema/approval/approval_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { descontoManual, desvioDePreco, exceeds, excessOf, fraseDosMotivos, isReleased, limitsOf, type Excess, type PriceLimits } from "../../../src/modules/orders/shared/limits.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { followRecords } from "../../core/records.ts";
import { approvalKinds, defineApproval, demandApproval, isExpired } from "../approvals/shared/approvals.ts";
import { completeOrders, orders, personOf, salesSettings, storeOrder, withEvent } from "./shared/orders.ts";

export const DISCOUNT = "vendas.pedido.desconto_pedido";
export const CANCELLATION = "vendas.pedido.cancelamento";
export const REFUND = "vendas.pedido.estorno";

export const limitsFor = (context: Context, order: PedidoJson): PriceLimits =>
  limitsOf(salesSettings(context), personOf(context, order.vendedor?.id)?.vendedor);

export const pendingRelease = (context: Context, id: string): ApprovalJson | undefined =>
  context
    .records(ApprovalSchema)
    .list({ match: { recordId: id, type: DISCOUNT, status: "STATUS_PENDING" } })
    .find((approval) => !isExpired(approval));

const largest = ({ desconto, abaixo, acima }: Excess) => Math.max(desconto, abaixo, acima);
const percent = (value: number) => `${value.toLocaleString("pt-BR")}%`;
const money = (value: unknown) => Number(value ?? 0).toLocaleString("pt-BR", { style: "currency", currency: "BRL" });

const scopeOf = (excess: Excess, limits: PriceLimits) => ({
  percentual: largest(excess),
  limite: excess.desconto ? limits.desconto : excess.abaixo ? limits.abaixo : limits.acima,
  ...excess,
});

/** "2 × Caderno a R$ 18,90, com desconto de R$ 5,00" */
const offerOf = ({ nome, quantidade, valorUnitario, descontoValor }: PedidoProdutoJson) =>
  `${Number(quantidade ?? 0).toLocaleString("pt-BR")} × ${nome} a ${money(valorUnitario)}${Number(descontoValor) ? `, com desconto de ${money(descontoValor)}` : ""}`;

/** Refuses until somebody entitled has agreed to what the document gives away. */
export function demandRelease(context: Context, order: PedidoJson): void {
  const limits = limitsFor(context, order);
  const excess = excessOf(order, limits);
  if (!exceeds(excess) || isReleased(excess, order) || context.can(DISCOUNT)) return;
  const label = documentLabel(order);
  // Whoever decides has to know what about: an item that is just being entered is not in the document yet.
  const items = (order.produtos ?? []).filter((line) => exceeds(excessOf({ ...order, produtos: [line], valorSubtotal: 0 }, limits))).map(offerOf);
  const reason = `${label} tem ${fraseDosMotivos(excess)}${items.length ? `: ${items.slice(0, 3).join("; ")}${items.length > 3 ? "…" : ""}` : ""}.`;
  const scope = JSON.stringify(scopeOf(excess, limits));
  throw new Refusal(403, "APPROVAL_REQUIRED", reason, [{ reason, metadata: { type: DISCOUNT, recordId: order.id!, recordLabel: label, scope } }]);
}

/** While a decision is awaited, nobody changes what is being decided. */
export function demandNoPendingRelease(context: Context, order: PedidoJson): void {
  if (!order.liberacaoPendente || !pendingRelease(context, order.id!)) return;
  throw new Refusal(409, "LIBERACAO_PENDENTE", `${documentLabel(order)} aguarda uma liberação e não pode ser alterado até a decisão.`);
}

/** Whether the entry of an item asks at once, or the payment asks for the whole document. */
export const asksAtEntry = (context: Context): boolean => !salesSettings(context).descontoLiberacaoPeloPedido;

completeOrders((context, order) => {
  const excess = excessOf(order, limitsFor(context, order));
  const liberacaoNecessaria = exceeds(excess) && !isReleased(excess, order) && order.situacao !== "CANCELADO";
  return { ...order, liberacaoNecessaria, liberacaoRecusada: Boolean(order.liberacaoRecusada) && liberacaoNecessaria };
});

defineApproval({
  type: DISCOUNT,
  describe(id, context) {
    const order = orders(context).get(id);
    const limits = limitsFor(context, order);
    const excess = excessOf(order, limits);
    const rows = (order.produtos ?? []).map((line) => {
      const discount = descontoManual(line, order);
      const deviation = desvioDePreco(line, limits);
      return {
        cells: [line.nome ?? "", money(line.valorUnitarioOriginal), money(line.valorUnitario), discount ? percent(discount) : "", deviation ? percent(deviation) : ""],
      };
    });
    return {
      ...recordFacts(order),
      // What is about to be entered is not in the document yet: then the request itself says how much it asks for.
      ...(exceeds(excess) && { scope: scopeOf(excess, limits) }),
      recordTable: { columns: ["Item", "Preço de tabela", "Preço praticado", "Desconto", "Variação"], rows },
    };
  },
});

const recordFacts = (order: PedidoJson) => ({
  recordLabel: documentLabel(order),
  recordRoute: `${documentRoutes[documentType(order.tipo).tipo] ?? "/pedidos"}?id=${order.id}`,
  recordFields: [
    { label: "Cliente", value: order.pessoa?.nome ?? "" },
    { label: "Vendedor", value: order.vendedor?.nome ?? "" },
    { label: "Total", value: money(order.valorTotal) },
  ],
});

const documentRoutes: Record<string, string> = { ped: "/pedidos", os: "/ordens-servico", orc: "/orcamentos" };

for (const type of [CANCELLATION, REFUND]) {
  defineApproval({ type, describe: (id, context) => recordFacts(orders(context).get(id)) });
}

export const demandSaleApproval = (context: Context, type: typeof CANCELLATION | typeof REFUND, order: PedidoJson, reason: string): void => {
  if (approvalKinds.has(type)) demandApproval(context, { type, recordId: order.id!, reason });
};

/** A grant ends after an hour, goods leave days later: so the document itself keeps what was released. */
followRecords((store, desc, { org, id }) => {
  if (desc.typeName !== ApprovalSchema.typeName) return;
  const approval = store.get(desc.typeName, org, id)?.data as ApprovalJson | undefined;
  if (approval?.type !== DISCOUNT || !approval.recordId) return;
  const context = new Context(store, { orgId: org });
  const order = context.records(PedidoSchema).find(approval.recordId);
  if (!order) return;
  const isPending = approval.status === "STATUS_PENDING" && !isExpired(approval);
  const isGranted = approval.status === "STATUS_GRANTED" && order.liberacao?.approvalId !== id;
  const isRefused = approval.status === "STATUS_REFUSED";
  if (isPending === Boolean(order.liberacaoPendente) && !isGranted && isRefused === Boolean(order.liberacaoRecusada)) return;
  let next: PedidoJson = { ...order, liberacaoPendente: isPending, liberacaoRecusada: isRefused };
  if (isGranted) {
    const scope = (approval.scope ?? {}) as Partial<Excess> & { percentual?: number };
    const known = order.liberacao ?? {};
    next = {
      ...next,
      liberacao: {
        approvalId: id,
        descontoPercentual: Math.max(Number(known.descontoPercentual ?? 0), Number(scope.desconto ?? scope.percentual ?? 0)),
        precoAbaixoPercentual: Math.max(Number(known.precoAbaixoPercentual ?? 0), Number(scope.abaixo ?? 0)),
        precoAcimaPercentual: Math.max(Number(known.precoAcimaPercentual ?? 0), Number(scope.acima ?? 0)),
        userId: approval.approverId,
        userName: approval.approverName,
        liberadoEm: approval.decidedAt,
      },
    };
    next = withEvent(context, next, "PEDIDO_EVENT_TYPE_RELEASE", `Desconto ou preço liberado por ${approval.approverName}`);
  }
  storeOrder(context, next, order);
});
