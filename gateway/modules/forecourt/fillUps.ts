/** Fill-ups and their sales: each is sold once, and released if its sale ends otherwise. */
import { AbastecimentoSchema, type AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { FrentistaSchema } from "#schema/frentista/frentista_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { VeiculoSchema } from "#schema/veiculo/veiculo_pb.js";
import { fromCents, share, toCents } from "../../../src/core/money/money.ts";
import { tankNumber } from "../../../src/modules/forecourt/shared/fuel.ts";
import { documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isForgotten, RESERVED_FOR } from "../../../src/modules/forecourt/shared/reservations.ts";
import type { Context } from "../../core/context.ts";
import { notFound, Refusal } from "../../core/errors.ts";
import { tellBoards } from "./agent.ts";

export const fillUps = (context: Context) => context.records(AbastecimentoSchema);

/** Conditions for moments between two others. */
export const within = (fieldName: string, from: number, until: number) => [
  { fieldName, fieldType: "DATE_TIME", operator: "GTE", value: new Date(from).toISOString() } as const,
  { fieldName, fieldType: "DATE_TIME", operator: "LTE", value: new Date(until).toISOString() } as const,
];

export function changeFillUp(
  context: Context,
  fillUp: AbastecimentoJson,
  change: AbastecimentoJson,
): AbastecimentoJson {
  const changed = fillUps(context).update(fillUp.id!, { ...fillUp, ...change }, { version: false });
  tellBoards(context, "abastecimento", changed);
  return changed;
}

const free = {
  situacao: "SITUACAO_PENDENTE",
  pedidoId: "",
  pedidoNumero: 0,
  reservaUserId: "",
  reservaUserName: "",
  reservaEm: undefined,
  valorVendido: 0,
} as const;
/** Makes a fill-up wait again. An attendant whom the till has named, and not the pump, leaves with the sale. */
export const release = (context: Context, fillUp: AbastecimentoJson) =>
  changeFillUp(context, fillUp, {
    ...free,
    ...(!fillUp.frentistaCodigo?.trim() && { frentistaId: "", frentistaNome: "" }),
  });

/** Releases fill-ups that were reserved for a sale which was never stored. */
export function releaseForgotten(context: Context): void {
  const forgotten = fillUps(context).list({
    match: { situacao: "SITUACAO_EM_VENDA", pedidoId: "" },
    conditions: [
      {
        fieldName: "reservaEm",
        fieldType: "DATE_TIME",
        operator: "LTE",
        value: new Date(Date.now() - RESERVED_FOR).toISOString(),
      },
    ],
  });
  for (const fillUp of forgotten) if (isForgotten(fillUp)) release(context, fillUp);
}

const taken = (message: string) => new Refusal(409, "FILL_UP_TAKEN", message);

/** Refuses a fill-up that the caller cannot sell now, in this sale or a new one. */
export function demandFree(context: Context, fillUp: AbastecimentoJson, orderId = ""): void {
  const { situacao, pedidoId, pedidoNumero, reservaUserId, reservaUserName, bloqueio } = fillUp;
  if (pedidoId && pedidoId === orderId) return;
  if (situacao === "SITUACAO_VENDIDO") throw taken(`já foi vendido na venda nº ${pedidoNumero}`);
  if (situacao === "SITUACAO_AFERIDO") throw taken("foi registrado como aferição");
  if (pedidoId) throw taken(`já está na venda nº ${pedidoNumero}, com ${reservaUserName || "outra pessoa"}`);
  if (situacao === "SITUACAO_EM_VENDA" && !isForgotten(fillUp) && reservaUserId !== context.caller.user?.id)
    throw taken(`está em venda com ${reservaUserName || "outra pessoa"}`);
  if (bloqueio) throw new Refusal(409, "FILL_UP_BLOCKED", bloqueio);
}

/** Completes a fill-up: the fuel by its nozzle, the attendant by his code, the vehicle by its tag. */
export function completed(context: Context, fillUp: AbastecimentoJson): AbastecimentoJson {
  const nozzle = context.records(BicoSchema).first({ match: { numero: fillUp.numBico } });
  const fuel = nozzle && context.records(ProdutoSchema).find(nozzle.produtoId!);
  const attendant = fillUp.frentistaCodigo?.trim()
    ? context.records(FrentistaSchema).first({ match: { codigo: fillUp.frentistaCodigo.trim(), inativo: false } })
    : undefined;
  const vehicle = fillUp.veiculoTag?.trim()
    ? context.records(VeiculoSchema).first({ match: { tag: fillUp.veiculoTag.trim() } })
    : undefined;
  return {
    ...fillUp,
    numBomba: fillUp.numBomba?.trim() || nozzle?.numBomba,
    numTanque: tankNumber(fillUp.numTanque) || nozzle?.numTanque,
    produtoId: nozzle?.produtoId ?? "",
    produtoNome: fuel?.nome ?? nozzle?.produtoNome ?? fillUp.produtoNome,
    codigoAnp: fuel?.codigoAnp ?? fillUp.codigoAnp,
    bloqueio: nozzle ? "" : `O bico ${fillUp.numBico} não está cadastrado. Cadastre-o para vender este abastecimento.`,
    frentistaId: attendant?.pessoaId ?? "",
    frentistaNome: attendant?.pessoaNome ?? "",
    postoVeiculoId: vehicle?.id ?? "",
    postoPlaca: vehicle?.placa ?? "",
  };
}

/** Whether a document sells fill-ups; quotes cannot, since the fuel is in the car already. */
const sells = ({ situacao, tipo }: PedidoJson) =>
  (situacao === "PENDENTE" || situacao === "FECHADO") && !documentType(tipo).isOffer;
/** Whether a whole line was returned, which means that the fuel was sold to the wrong customer. */
const isReturned = ({ valorDevolvido }: PedidoJson, { id = "", valorTotal, descontoRateado }: PedidoProdutoJson) => {
  const returned = toCents(valorDevolvido?.[id]);
  return returned > 0 && returned >= toCents(valorTotal) - toCents(descontoRateado);
};
const idsIn = (order: PedidoJson | undefined): string[] =>
  order && sells(order)
    ? (order.produtos ?? []).flatMap((line) => (isReturned(order, line) ? [] : (line.postoAbastecimentoIds ?? [])))
    : [];

/** What the sale has brought for a fill-up, with its part of the discount; 0 if that is what the pump showed. */
function soldFor(context: Context, { produtos = [] }: PedidoJson, { id = "", valorTotal }: AbastecimentoJson): number {
  const line = produtos.find(({ postoAbastecimentoIds }) => postoAbastecimentoIds?.includes(id));
  if (!line) return 0;
  const ids = line.postoAbastecimentoIds!;
  const shown = ids.map((one) => fillUps(context).find(one)?.valorTotal ?? 0);
  const cents = share(toCents(line.valorTotal) - toCents(line.descontoRateado), shown)[ids.indexOf(id)]!;
  return cents === toCents(valorTotal) ? 0 : fromCents(cents);
}

/** Updates fill-ups with their sale: reserved by its lines, sold when it is closed, and released when they are removed. */
export function followSale(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  const list = idsIn(order);
  const [now, was] = [new Set(list), new Set(idsIn(before))];
  for (const id of was) {
    const fillUp = now.has(id) ? undefined : fillUps(context).find(id);
    if (fillUp?.pedidoId === order.id) release(context, fillUp!);
  }
  const twice = list.length > now.size ? list.find((id, index) => list.indexOf(id) < index) : undefined;
  if (twice) throw taken(`O abastecimento do bico ${fillUps(context).find(twice)?.numBico ?? ""} já está nesta venda.`);
  const situacao = order.situacao === "FECHADO" ? "SITUACAO_VENDIDO" : "SITUACAO_EM_VENDA";
  for (const id of now) {
    const fillUp = fillUps(context).find(id);
    if (!fillUp) throw notFound("Um abastecimento desta venda não existe mais.");
    if (fillUp.pedidoId === order.id && fillUp.situacao === situacao) continue;
    try {
      demandFree(context, fillUp, order.id);
    } catch (error) {
      throw error instanceof Refusal && error.code === "FILL_UP_TAKEN"
        ? new Refusal(error.status, error.code, `O abastecimento do bico ${fillUp.numBico} ${error.message}.`)
        : error;
    }
    const { user } = context.caller;
    changeFillUp(context, fillUp, {
      valorVendido: soldFor(context, order, fillUp),
      situacao,
      pedidoId: order.id,
      pedidoNumero: order.numero,
      // The pump's report may find a sale by itself: it is with whoever made that one.
      reservaUserId: fillUp.reservaUserId || user?.id || order.userId,
      reservaUserName: fillUp.reservaUserName || user?.name || order.userName,
      reservaEm: fillUp.reservaEm ?? new Date().toISOString(),
    });
  }
}
