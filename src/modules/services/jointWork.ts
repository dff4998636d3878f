import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents } from "@/core/money/money";
import { chargedOf } from "@/modules/orders/shared/totals";

const partsIn = ({ id, pedidosVinculados = [] }: PedidoJson, known: ReadonlyMap<string, PedidoJson>) =>
  pedidosVinculados
    .flatMap(({ pedidoId = "" }) => known.get(pedidoId) ?? [])
    .filter(({ mesclagemId }) => mesclagemId === id);

/**
 * What a joint order says of one machine: all but the lines of other ones. Work that was added later, or came from an order
 * without a serial number, may have been done on any of them, and its warranty must be found.
 */
function workOn(joint: PedidoJson, parts: readonly PedidoJson[], own: ReadonlySet<string | undefined>): PedidoJson {
  const others = parts.filter(({ id, os }) => os?.numeroSerie && !own.has(id));
  if (!others.length) return joint;
  const theirs = new Set(
    others.flatMap(({ produtos = [], servicos = [] }) => [...produtos, ...servicos]).map(({ id }) => id),
  );
  const { produtos = [], servicos = [] } = joint;
  const charged = chargedOf(joint);
  const cents = [...produtos, ...servicos].reduce(
    (sum, { id }, index) => sum + (theirs.has(id) ? 0 : charged[index]),
    0,
  );
  return {
    ...joint,
    produtos: produtos.filter(({ id }) => !theirs.has(id)),
    servicos: servicos.filter(({ id }) => !theirs.has(id)),
    valorTotal: fromCents(cents),
    // Its texts name their machines.
    os: { ...parts.find(({ id }) => own.has(id))?.os, ...texts(joint) },
  };
}
const texts = ({ os }: PedidoJson) => ({ defeitoReclamado: os?.defeitoReclamado, parecerTecnico: os?.parecerTecnico });

/** The service orders of one machine; those that were joined stand there once, as the joint one. */
export async function withJoint(
  found: readonly PedidoJson[],
  read: (ids: string[]) => Promise<PedidoJson[]>,
): Promise<PedidoJson[]> {
  const known = new Map(found.map((order) => [order.id!, order]));
  const learn = async (ids: readonly string[]) => {
    const missing = [...new Set(ids)].filter((id) => !known.has(id));
    for (const order of missing.length ? await read(missing) : []) known.set(order.id!, order);
  };
  await learn(found.flatMap(({ mesclagemId }) => mesclagemId || []));
  const joint = [...new Set(found.map((order) => known.get(order.mesclagemId ?? "") ?? order))];
  await learn(
    joint.flatMap(({ pedidosVinculados = [] }) => pedidosVinculados.flatMap(({ pedidoId }) => pedidoId || [])),
  );
  const own = new Set(found.map(({ id }) => id));
  return joint.map((order) => workOn(order, partsIn(order, known), own));
}
