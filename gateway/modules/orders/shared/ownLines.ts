/**
 * Makes the ids of a document's lines unique. Stock, trucks, returns, notes and production identify a line by them, but documents from files and
 * other programs may number their lines alike.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { newId } from "../../../core/records.ts";

export interface FormerLine {
  orderId: string;
  lineId: string;
}

export interface JoinedLines {
  /** The documents with unique line ids, ready to be joined. */
  sources: PedidoJson[];
  /** New id of a line. */
  idOf: (orderId?: string, lineId?: string) => string;
  /** The line's former document and id. */
  formerOf: (lineId?: string) => FormerLine | undefined;
  /** One of the documents as it stands by now, with the new ids; the same object if it keeps its own. */
  renamed: (order: PedidoJson) => PedidoJson;
}

const members = ["produtos", "servicos"] as const;

/** The document with new ids of its lines, everywhere that it names them. */
function withIds(
  order: PedidoJson,
  { produtos, servicos }: Record<(typeof members)[number], Map<string, string>>,
): PedidoJson {
  const either = (id = "") => produtos.get(id) ?? servicos.get(id) ?? id;
  const given = <Given extends { itens?: { itemId?: string; servico?: boolean }[] }>(discount: Given): Given => ({
    ...discount,
    itens: discount.itens?.map((item) => ({
      ...item,
      itemId: (item.servico ? servicos : produtos).get(item.itemId ?? "") ?? item.itemId,
    })),
  });
  const { alteracoes, cupomAplicado, descontoAplicado, liberacao } = order;
  return {
    ...order,
    produtos: order.produtos?.map((line) => ({ ...line, id: produtos.get(line.id ?? "") })),
    servicos: order.servicos?.map((line) => ({ ...line, id: servicos.get(line.id ?? "") })),
    alteracoes: alteracoes?.map((one) => ({ ...one, id: either(one.id) })),
    ...(cupomAplicado && { cupomAplicado: given(cupomAplicado) }),
    ...(descontoAplicado && { descontoAplicado: given(descontoAplicado) }),
    ...(liberacao && {
      liberacao: { ...liberacao, linhas: liberacao.linhas?.map((line) => ({ ...line, id: either(line.id) })) },
    }),
  };
}

/** Gives new ids to lines whose ids occur twice, everywhere in their documents. `taken` holds existing lines. */
export function joinLines(given: readonly PedidoJson[], taken: PedidoJson = {}): JoinedLines {
  const used = { produtos: new Set<string>(), servicos: new Set<string>() };
  for (const member of members) for (const { id = "" } of taken[member] ?? []) used[member].add(id);
  const ids = new Map<string, string>();
  const former = new Map<string, FormerLine>();
  const renaming = new Map<string | undefined, (order: PedidoJson) => PedidoJson>();
  const sources = given.map((source) => {
    const renamed = { produtos: new Map<string, string>(), servicos: new Map<string, string>() };
    for (const member of members) {
      for (const { id: lineId = "" } of source[member] ?? []) {
        const id = used[member].has(lineId) ? newId() : lineId;
        used[member].add(id);
        renamed[member].set(lineId, id);
        if (member === "servicos") continue;
        ids.set(`${source.id}|${lineId}`, id);
        former.set(id, { orderId: source.id!, lineId });
      }
    }
    const rename = (order: PedidoJson) => withIds(order, renamed);
    if (members.some((member) => [...renamed[member]].some(([from, to]) => from !== to)))
      renaming.set(source.id, rename);
    return rename(source);
  });
  return {
    sources,
    idOf: (orderId, lineId = "") => ids.get(`${orderId}|${lineId}`) ?? lineId,
    formerOf: (lineId = "") => former.get(lineId),
    renamed: (order) => renaming.get(order.id)?.(order) ?? order,
  };
}

const distinct = <Line extends { id?: string }>(lines: readonly Line[]): Line[] => {
  const seen = new Set<string>();
  return lines.map((line) => {
    const id = line.id && !seen.has(line.id) ? line.id : newId();
    seen.add(id);
    return id === line.id ? line : { ...line, id };
  });
};

/** Makes line ids unique within a document; otherwise changing one line would change another. */
export function withOwnLines(order: PedidoJson): PedidoJson {
  const isClear = members.every((member) => {
    const lines = order[member] ?? [];
    return new Set(lines.map(({ id }) => id || undefined)).size === lines.length && lines.every(({ id }) => id);
  });
  if (isClear) return order;
  return { ...order, produtos: distinct(order.produtos ?? []), servicos: distinct(order.servicos ?? []) };
}
