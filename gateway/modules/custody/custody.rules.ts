/** Custody of lent equipment: who has it, and what became of it. A lent line stays the same through all cycles of its contract. */
import { isDeepStrictEqual } from "node:util";
import {
  CustodiaSchema,
  CustodiaService,
  type CreateCustodiaFromContratoResponseJson,
  type CustodiaJson,
  type CustodiaStatusJson,
  type MarcarPerdidoRequestJson,
} from "#schema/custodia/custodia_pb.js";
import type { ImpostosJson } from "#schema/nfe/item_pb.js";
import type { NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { SerialSchema, type SerialStatusJson } from "#schema/serial/serial_pb.js";
import { formataDinheiro, quantityText } from "../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { fromCents, lineTotal, round, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { recipientFrom } from "../../../src/modules/nfe/shared/recipient.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isLent } from "../../../src/modules/orders/shared/lent.ts";
import { partyOf } from "../../../src/modules/people/shared/party.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { demandOwnWork } from "../../core/colleagues.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { firstIdOf } from "../contracts/shared/cycles.ts";
import { followRented } from "../contracts/shared/contract.ts";
import { beforeRenewing } from "../contracts/shared/renewal.ts";
import { issueNote } from "../nfe/shared/emission.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { makeNote } from "../nfe/shared/notes.ts";
import { followNotes } from "../nfe/shared/orders.ts";
import { orders, readOrder } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { listPrice } from "../orders/shared/lines.ts";
import { partsOf } from "../orders/shared/separate.ts";
import { partsBack } from "../orders/shared/stock.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import type { JoinedLines } from "../orders/shared/ownLines.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { moveStock, movementOf, reverseStock, type StockLine } from "../stock/shared/moveStock.ts";
import { cleanSerial, setSerialStatus } from "../stock/shared/serials.ts";
import { makeTitles, takeBackTitles } from "../titles/shared/titles.ts";

const method = CustodiaService.method;
const custodies = (context: Context) => context.records(CustodiaSchema);
const ACTIVE: CustodiaStatusJson = "CUSTODIA_STATUS_ATIVA";

// --- Where they come from

/** Most pieces of a line with a record each, if they have numbers of their own or not. More, such as chairs or boxes, share one. */
const [MOST_NUMBERED, MOST_ALIKE] = [50, 10];

const lineOf = (line: PedidoProdutoJson): string => line.pedidoProdutoId || line.id!;

function piecesOf(
  context: Context,
  line: PedidoProdutoJson,
): Pick<CustodiaJson, "serialId" | "serialNumber" | "quantidade">[] {
  const amount = Number(line.quantidade ?? 1);
  const ids = line.serial?.ids ?? [];
  const isNumbered = ids.length || context.records(ProdutoSchema).find(productIdOf(line))?.hasSerialControl;
  if (!Number.isInteger(amount) || amount > (isNumbered ? MOST_NUMBERED : MOST_ALIKE)) return [{ quantidade: amount }];
  return Array.from({ length: amount }, (_, index) => ({
    quantidade: 1,
    serialId: ids[index],
    serialNumber: line.serial?.serialNumbers?.[index],
  }));
}

/** Reason for custodies that end because the contract was corrected: the customer never had the item. */
const TAKEN_OUT = "Retirado do contrato";
const isMistake = ({ motivoBaixa, status }: CustodiaJson) => status !== ACTIVE && motivoBaixa === TAKEN_OUT;

/** The customer's members in a custody. */
const clientOf = (pessoa: NonNullable<PedidoJson["pessoa"]>): CustodiaJson => ({
  clienteId: pessoa.id,
  clienteNome: pessoa.nome,
  clienteCpfCnpj: pessoa.cpfCnpj,
  clienteIe: pessoa.ie,
  clienteTelefone: pessoa.telefone,
  clienteEmail: pessoa.email,
  clienteEndCep: pessoa.endCep,
  clienteEndEndereco: pessoa.endEndereco,
  clienteEndNumero: pessoa.endNumero,
  clienteEndComplemento: pessoa.endComplemento,
  clienteEndBairro: pessoa.endBairro,
  clienteEndCidade: pessoa.endCidade,
  clienteEndCidadeCodigo: pessoa.endCidadeCodigo,
  clienteEndUf: pessoa.endUf,
});

/** Makes missing custodies for the lent lines of a contract. */
function fromContract(context: Context, order: PedidoJson): CreateCustodiaFromContratoResponseJson {
  const first = orders(context).find(firstIdOf(order)) ?? order;
  const made: CustodiaJson[] = [];
  const known: CustodiaJson[] = [];
  return context.transaction(() => {
    for (const line of (order.produtos ?? []).filter(isLent)) {
      const itemId = lineOf(line);
      // Count replaced pieces through their successors.
      const all = custodies(context)
        .list({ match: { itemId } })
        .filter((custody) => !isMistake(custody));
      const own = all.filter(({ status }) => status !== "CUSTODIA_STATUS_SUBSTITUIDA");
      known.push(...own);
      const serials = new Set(all.map(({ serialId }) => serialId).filter(Boolean));
      const pieces = piecesOf(context, line);
      // A later cycle names only pieces that are still lent: a new serial number there is one more.
      const fresh = pieces.filter(({ serialId }) => serialId && !serials.has(serialId));
      const unnamed = own.filter(({ serialId }) => !serialId);
      const missing = [...fresh, ...pieces.filter(({ serialId }) => !serialId)].slice(
        0,
        Math.max(0, pieces.length - piecesIn(own), fresh.length - unnamed.length),
      );
      const { pessoa = {}, contract } = order;
      const lend = ({ serialId }: CustodiaJson) =>
        serialId &&
        setSerialStatus(context, [serialId], "SERIAL_STATUS_LOANED", {
          document: order.tipo === CONTRACT ? `Contrato nº ${contract?.number}` : documentLabel(order),
          personId: pessoa.id,
          personName: pessoa.nome,
        });
      // The next cycle, which names no units, may have come first.
      const waiting = unnamed.filter(({ status, quantidade = 1 }) => status === ACTIVE && quantidade === 1);
      for (const piece of fresh.slice(missing.length)) {
        const custody = waiting.shift();
        if (!custody) break;
        lend(piece);
        custodies(context).update(custody.id!, { ...custody, ...piece });
      }
      for (const piece of missing) {
        lend(piece);
        made.push(
          custodies(context).create({
            ...piece,
            numero: custodies(context).nextNumber("numero", {}),
            status: ACTIVE,
            itemId,
            produtoId: line.produtoId,
            produtoNome: line.nome,
            valorReposicao: Number(line.valorReposicao ?? 0),
            ...clientOf(pessoa),
            contratoId: first.id,
            contratoNumero: first.numero,
            contratoNumeroExterno: contract?.number,
            origemTipo: order.tipo,
            entregueEm: startOf(today()),
          }),
        );
      }
    }
    return { custodiaList: [...known, ...made], criados: made.length, existentes: known.length };
  });
}

rule(method.createCustodiaFromContrato, ({ contratoId = "" }, context) => {
  const order = readOrder(context, contratoId);
  if (order.tipo !== CONTRACT) throw invalid("Escolha um contrato.", "contratoId");
  return fromContract(context, order);
});

const holderOf = ({ numero, clienteId, clienteNome }: CustodiaJson) => ({
  document: `Custódia ${numero}`,
  personId: clienteId,
  personName: clienteNome,
});

/**
 * Makes the stock right where the line itself has not taken just the pieces that have left: more are lent from a later month on, or it gives back
 * some that are lost or were returned already. `isSold`: by now it takes what it sells, and nothing for them.
 */
function settleLeft(context: Context, line: PedidoProdutoJson, isSold: boolean): void {
  const itemId = lineOf(line);
  const own = custodies(context).list({ match: { itemId } });
  const [first] = own;
  if (!first) return;
  const taken = lendersOf(context, first.contratoId ?? "")
    .map((origemId) => movementOf(context, { origem: "VENDA", origemId }, itemId))
    .find((movement) => movement);
  // Some equipment never was in stock, and of kits their parts are.
  if (isOfParts(line) || (!taken && !line.stockDecreaseApplied)) return;
  const hasLeft = (custody: CustodiaJson) =>
    custody.status === "CUSTODIA_STATUS_DEVOLVIDA"
      ? Boolean(movementOf(context, documentOf(custody), custody.id!))
      : custody.status !== "CUSTODIA_STATUS_SUBSTITUIDA";
  const lent = isSold ? 0 : Math.abs(Number(taken?.quantidade ?? 0));
  const more = round(piecesIn(own.filter(hasLeft)) - lent, 4);
  const document = { ...documentOf(first), origemId: itemId };
  if (more) moveStock(context, document, [{ lineId: itemId, produtoId: productIdOf(line), quantidade: -more }]);
  else reverseStock(context, document);
}

/** Moves custodies to the contract's present customer. */
function followCustomer(context: Context, order: PedidoJson): void {
  const { pessoa = {}, produtos = [] } = order;
  for (const line of produtos.filter(isLent)) {
    for (const custody of custodies(context).list({ match: { itemId: lineOf(line), status: ACTIVE } })) {
      const next = custodies(context).update(custody.id!, { ...custody, ...clientOf(pessoa) });
      if (next.serialId) setSerialStatus(context, [next.serialId], "SERIAL_STATUS_LOANED", holderOf(next));
    }
  }
}

/** Updates custodies after a change of a lent line: other units, more or fewer pieces, another value. */
function followLine(context: Context, was: PedidoProdutoJson, line: PedidoProdutoJson | undefined): void {
  const out = () => custodies(context).list({ match: { itemId: lineOf(was), status: ACTIVE } });
  const units = ({ serial }: PedidoProdutoJson) =>
    (serial?.ids ?? []).map((id, index) => ({ serialId: id, serialNumber: serial?.serialNumbers?.[index] }));
  const known = new Set(units(was).map(({ serialId }) => serialId));
  const now = new Set((line ? units(line) : []).map(({ serialId }) => serialId));
  const isOther = ({ serialId = "" }: CustodiaJson) => known.has(serialId) && !now.has(serialId);

  const fresh = (line ? units(line) : []).filter(({ serialId }) => !known.has(serialId));
  for (const custody of [...out().filter(isOther), ...out().filter(({ serialId }) => !serialId)]) {
    const unit = fresh.shift();
    if (!unit) break;
    if (custody.serialId) setSerialStatus(context, [custody.serialId], "SERIAL_STATUS_AVAILABLE");
    setSerialStatus(context, [unit.serialId], "SERIAL_STATUS_LOANED", holderOf(custody));
    custodies(context).update(custody.id!, { ...custody, ...unit });
  }

  const wanted = line ? Number(line.quantidade ?? 1) : 0;
  const fewer = Number(was.quantidade ?? 1) - wanted;
  // Pieces no longer named by the contract are first those that are lost or returned.
  const held = out().reduce((sum, { quantidade = 1 }) => sum + quantidade, 0);
  // Each month of a contract tells of the same change.
  let less = fewer > 0 ? Math.min(fewer, Math.max(0, held - wanted)) : Math.max(fewer, Math.min(0, held - wanted));
  const rank = (custody: CustodiaJson) => (isOther(custody) ? 0 : custody.serialId ? 2 : 1);
  for (const custody of out().toSorted((a, b) => rank(a) - rank(b) || Number(b.numero) - Number(a.numero))) {
    const { quantidade = 1 } = custody;
    if (less < 0 && line && piecesOf(context, line).length === 1) {
      // One record holds several pieces: reduce its quantity.
      custodies(context).update(custody.id!, { ...custody, quantidade: quantidade - less });
      break;
    }
    if (less <= 0) break;
    if (less < quantidade) custodies(context).update(custody.id!, { ...custody, quantidade: quantidade - less });
    else {
      // Return pieces to stock that left it with an earlier cycle, since this one's line does not.
      if (was.pedidoProdutoId) bringBack(context, custody);
      else if (custody.serialId) setSerialStatus(context, [custody.serialId], "SERIAL_STATUS_AVAILABLE");
      end(context, custody, "CUSTODIA_STATUS_DEVOLVIDA", { motivoBaixa: TAKEN_OUT });
    }
    less -= quantidade;
  }

  const { valorReposicao } = line ?? was;
  if (valorReposicao !== was.valorReposicao)
    for (const custody of out())
      custodies(context).update(custody.id!, { ...custody, valorReposicao: Number(valorReposicao ?? 0) });
}

/** Lets a line be stored again without taking units out of stock that are elsewhere by now. */
function keepUnits(context: Context, lines: readonly PedidoProdutoJson[]): () => void {
  const serials = context.records(SerialSchema);
  const before = lines
    .flatMap((line) => custodies(context).list({ match: { itemId: lineOf(line) } }))
    .map((custody) => ({ custody, unit: serials.find(custody.serialId ?? "") }));
  return () => {
    for (const { custody, unit } of before) {
      const { id = "", status = "SERIAL_STATUS_AVAILABLE", document, personId, personName } = unit ?? {};
      // The next cycle may have taken it out of the contract already.
      const isTakenOut = !isMistake(custody) && isMistake(custodies(context).get(custody.id!));
      if (unit && !isTakenOut && (serials.find(id)?.status ?? "SERIAL_STATUS_AVAILABLE") !== status)
        setSerialStatus(context, [id], status, { document, personId, personName });
    }
  };
}

/** Lets a line give back a unit or kit that the customer had returned before: that return never counts beside it. */
function takeReturnsBack(context: Context, line: PedidoProdutoJson): void {
  const match = { itemId: lineOf(line), status: "CUSTODIA_STATUS_DEVOLVIDA" } as const;
  const isParts = isOfParts(line);
  for (const custody of custodies(context).list({ match }))
    if ((custody.serialId || isParts) && !isMistake(custody) && movementOf(context, documentOf(custody), custody.id!))
      reverseStock(context, documentOf(custody));
}

const lends = (order: PedidoJson) => !documentType(order.tipo).isOffer && Boolean(order.produtos?.some(isLent));

/** Equipment stays with the customer when a cycle of his contract is cancelled. What was lent with a sale comes back with it. */
const isOver = ({ tipo, situacao }: PedidoJson) => tipo !== CONTRACT && situacao === "CANCELADO";

const factsOf = ({
  produtoId = "",
  variationProductId,
  quantidade,
  valorReposicao,
  serial,
}: PedidoProdutoJson = {}) => [
  variationProductId || produtoId,
  Number(quantidade ?? 1),
  Number(valorReposicao ?? 0),
  serial?.ids ?? [],
];

/** What the document says that its customer has. */
const lentBy = (order: PedidoJson) =>
  lends(order) && order.situacao !== "CANCELADO"
    ? order.produtos!.filter(isLent).map((line) => [lineOf(line), ...factsOf(line)])
    : [];

const unitStates: Partial<Record<CustodiaStatusJson, SerialStatusJson>> = {
  CUSTODIA_STATUS_ATIVA: "SERIAL_STATUS_LOANED",
  CUSTODIA_STATUS_PERDIDA: "SERIAL_STATUS_LOST",
  CUSTODIA_STATUS_DANIFICADA: "SERIAL_STATUS_DAMAGED",
  CUSTODIA_STATUS_DEVOLVIDA: "SERIAL_STATUS_AVAILABLE",
};

/** Moves the custodies of merged contracts to the new one. */
function followMerge(
  context: Context,
  sources: readonly PedidoJson[],
  merged: PedidoJson,
  { idOf }: JoinedLines,
): void {
  for (const source of sources.filter(lends))
    for (const line of source.produtos!.filter(isLent)) {
      const next = merged.produtos?.find(({ id }) => id === idOf(source.id, line.id));
      const itemId = next ? lineOf(next) : lineOf(line);
      const own = custodies(context).list({ match: { itemId: lineOf(line) } });
      // Under its new id the line has made a custody of its own: remove it.
      if (itemId !== lineOf(line))
        for (const { id = "" } of custodies(context).list({ match: { itemId } })) custodies(context).remove(id);
      for (const custody of own)
        custodies(context).update(custody.id!, {
          ...custody,
          itemId,
          contratoId: merged.id,
          contratoNumero: merged.numero,
          contratoNumeroExterno: merged.contract?.number,
        });
    }
  // Their units have left stock once more, as if they were sold: what became of each at last counts.
  const moved = custodies(context).list({ match: { contratoId: merged.id } });
  const endOf = ({ encerradaEm = "9" }: CustodiaJson) => encerradaEm;
  for (const custody of moved.toSorted((a, b) => endOf(a).localeCompare(endOf(b)))) {
    const status = isMistake(custody) ? undefined : unitStates[custody.status!];
    if (custody.serialId && status) setSerialStatus(context, [custody.serialId], status, holderOf(custody));
  }
}

/** The way back: what was lent with the parts of a merged sale is theirs again. */
function followSeparation(context: Context, merged: PedidoJson, parts: readonly PedidoJson[]): void {
  for (const part of parts)
    for (const line of part.produtos?.filter(isLent) ?? [])
      for (const custody of custodies(context).list({ match: { itemId: lineOf(line), contratoId: merged.id } }))
        custodies(context).update(custody.id!, { ...custody, contratoId: part.id, contratoNumero: part.numero });
}

const piecesIn = (held: readonly CustodiaJson[]): number =>
  round(
    held.reduce((all, { quantidade = 1 }) => all + Number(quantidade), 0),
    4,
  );

/**
 * A sale that is copied lends again what the customer has given back, and not what he still has. A rental is copied to go on with what he still
 * has.
 */
function withoutHeld(context: Context, order: PedidoJson): PedidoJson {
  if (order.tipo === CONTRACT || !lends(order)) return order;
  const produtos = order.produtos!.flatMap((line) => {
    if (!isLent(line)) return line;
    const held = piecesIn(custodies(context).list({ match: { itemId: lineOf(line), status: ACTIVE } }));
    if (line.locacao)
      return { ...line, ...(held && { quantidade: held }), prorrogaItemId: held ? lineOf(line) : undefined };
    const quantidade = round(Number(line.quantidade ?? 1) - held, 4);
    return quantidade > 0 ? { ...line, quantidade } : [];
  });
  // Who copies a document that only lends means to lend more.
  return produtos.length || order.servicos?.length ? { ...order, produtos } : order;
}

/** What is rented for longer is with the customer once: its earlier rental ends with the sale of the next one. */
function endProlonged(context: Context, order: PedidoJson): void {
  for (const line of order.produtos ?? []) {
    const { prorrogaItemId: itemId, produtoId, quantidade } = line;
    if (!itemId) continue;
    let left = Number(quantidade ?? 1);
    const unnamed = custodies(context)
      .list({ match: { itemId: lineOf(line), status: ACTIVE } })
      .filter(({ serialId }) => !serialId);
    const match = { itemId, produtoId, clienteId: order.pessoa?.id, status: ACTIVE };
    for (const custody of custodies(context).list({ match })) {
      const next = custody.serialId ? unnamed.shift() : undefined;
      // Where the next rental names another unit, the customer has both.
      if (left <= 0 || (custody.serialId && !next)) continue;
      const ended = apart(context, custody, Math.min(left, Number(custody.quantidade ?? 1)));
      bringBack(context, ended);
      end(context, ended, "CUSTODIA_STATUS_DEVOLVIDA", { motivoBaixa: `Continua em ${documentLabel(order)}` });
      left -= Number(ended.quantidade ?? 1);
      if (!next) continue;
      const { serialId = "", serialNumber } = custody;
      setSerialStatus(context, [serialId], "SERIAL_STATUS_LOANED", holderOf(next));
      custodies(context).update(next.id!, { ...next, serialId, serialNumber });
    }
  }
}

const isSold = (order?: PedidoJson): boolean => order?.situacao === "FECHADO";

joinSales("custody", {
  merged: followMerge,
  separated: followSeparation,
  copy: withoutHeld,
  changed: (context, order, before) => {
    if (!before && lends(order)) fromContract(context, order);
    if (isSold(order) && !isSold(before)) endProlonged(context, order);
  },
  goods: (context, order, before) => {
    if (!lends(order) && !lends(before)) return undefined;
    const goingOn = isOver(order) ? partsOf(context, order).map(({ part }) => part) : [order];
    const lines = goingOn.flatMap(({ produtos = [] }) => produtos);
    const lent = new Map(lines.filter(isLent).map((line) => [lineOf(line), line]));
    const changed = (before.produtos ?? []).filter(
      (line) => isLent(line) && !isDeepStrictEqual(factsOf(line), factsOf(lent.get(lineOf(line)))),
    );
    const restore = keepUnits(context, changed);
    for (const line of changed)
      if (line.stockDecreaseApplied && !lent.has(lineOf(line))) takeReturnsBack(context, line);
    return () => {
      restore();
      for (const line of changed) {
        const now = lent.get(lineOf(line));
        // Another product is other equipment, so end the custody as never lent.
        followLine(context, line, now && factsOf(now)[0] === factsOf(line)[0] ? now : undefined);
      }
      if ((order.pessoa?.id ?? "") !== (before.pessoa?.id ?? "")) followCustomer(context, order);
      // What a later month gives back stays back, although the months before it still name it. A sale may come out of the bin.
      const isSame = order.tipo === CONTRACT && isDeepStrictEqual(lentBy(order), lentBy(before));
      if (lentBy(order).length && !isSame) fromContract(context, order);
      const sold = new Set(lines.filter((line) => !isLent(line)).map(lineOf));
      for (const line of changed) settleLeft(context, line, sold.has(lineOf(line)));
    };
  },
});

/** The next cycle names what the customer has now: replaced pieces with their new numbers, and no returned ones. */
beforeRenewing((context, next) => ({
  ...next,
  produtos: next.produtos?.flatMap((line) => {
    const known = isLent(line)
      ? custodies(context)
          .list({ match: { itemId: lineOf(line) } })
          .filter((custody) => !isMistake(custody))
      : [];
    if (!known.length) return line;
    const held = known.filter(({ status }) => status === ACTIVE);
    if (!line.serial?.ids?.length) {
      const quantidade = held.reduce((sum, custody) => sum + Number(custody.quantidade ?? 1), 0);
      return quantidade ? { ...line, quantidade } : [];
    }
    const out = held.filter(({ serialId }) => serialId);
    const serial = {
      ...line.serial,
      ids: out.map(({ serialId }) => serialId!),
      serialNumbers: out.map(({ serialNumber = "" }) => serialNumber),
    };
    return out.length ? { ...line, quantidade: out.length, serial } : [];
  }),
}));

// --- What becomes of them

const end = (
  context: Context,
  custody: CustodiaJson,
  status: CustodiaStatusJson,
  more: CustodiaJson = {},
): CustodiaJson =>
  custodies(context).update(custody.id!, { ...custody, ...more, status, encerradaEm: new Date().toISOString() });

/** Charges the rented pieces that the customer has by now. */
function told(context: Context, custody: CustodiaJson): CustodiaJson {
  const { contratoId, itemId } = custody;
  if (!contratoId || !itemId) return custody;
  const held = custodies(context).list({ match: { itemId, status: ACTIVE } });
  followRented(context, contratoId, itemId, sum(held.map(({ quantidade = 1 }) => quantidade)));
  return custody;
}

const words: Partial<Record<CustodiaStatusJson, string>> = {
  CUSTODIA_STATUS_DEVOLVIDA: "já foi devolvido",
  CUSTODIA_STATUS_PERDIDA: "já consta como perdido",
  CUSTODIA_STATUS_DANIFICADA: "já consta como danificado",
  CUSTODIA_STATUS_SUBSTITUIDA: "já foi substituído",
};
function demandActive({ status, produtoNome }: CustodiaJson): void {
  if (status && status !== ACTIVE)
    throw new Refusal(409, "CUSTODIA_ENCERRADA", `${produtoNome} ${words[status] ?? "não está mais em custódia"}.`);
}

const documentOf = ({ id = "", numero, clienteId, clienteNome }: CustodiaJson) => ({
  origem: "CUSTODIA" as const,
  origemId: id,
  origemNumero: String(numero ?? ""),
  referencia: `Custódia ${numero}`,
  pessoaId: clienteId,
  pessoaNome: clienteNome,
});

/** Documents with which a contract's equipment may have left stock: all of its cycles, deleted ones too, and contracts merged into it. */
function lendersOf(context: Context, contratoId: string): string[] {
  const found = new Set([contratoId]);
  for (let firstIds = [contratoId]; firstIds.length;) {
    const cycles = orders(context).listWithHidden({ match: { tipo: CONTRACT, "contract.firstId": firstIds } });
    const ids = [...firstIds, ...cycles.map((cycle) => cycle.id!)];
    const merged = orders(context).list({
      match: { tipo: CONTRACT, mesclagemId: ids, situacao: "USADO EM MESCLAGEM" },
    });
    for (const id of ids) found.add(id);
    firstIds = merged.map(firstIdOf).filter((id) => !found.has(id));
  }
  return [...found];
}

/** The product under which the unit left stock for its contract; nothing if it never did. */
function leftAs(context: Context, { itemId = "", contratoId = "", produtoId = "" }: CustodiaJson): string | undefined {
  // Include deleted cycles, since the customer still has what was lent with them.
  const lenders = lendersOf(context, contratoId);
  const line = lenders
    .flatMap((lenderId) => orders(context).find(lenderId)?.produtos ?? [])
    .find((one) => one.id === itemId && one.stockDecreaseApplied);
  const left = lenders
    .map((origemId) => movementOf(context, { origem: "VENDA", origemId }, itemId))
    .find((movement) => movement);
  return line || left ? left?.produtoId || line?.variationProductId || produtoId : undefined;
}

/** The line names the parts that a kit had when it left, whatever its product is since. */
const isOfParts = ({ composicao }: PedidoProdutoJson): boolean => Boolean(composicao?.length);

/** What comes back of a kit: the parts that have left stock for it. The first one stands for the custody itself. */
function partsOfKit(context: Context, { id, itemId, contratoId = "", quantidade = 1 }: CustodiaJson): StockLine[] {
  const lender = lendersOf(context, contratoId)
    .flatMap((lenderId) => orders(context).find(lenderId) ?? [])
    .find(({ produtos }) => produtos?.some((line) => line.id === itemId && line.stockDecreaseApplied));
  const line = lender?.produtos?.find((one) => one.id === itemId);
  if (!line || !isOfParts(line)) return [];
  return partsBack(context, lender!, line, quantidade).map((part, index) => ({
    ...part,
    lineId: index ? `${id}/${part.lineId}` : id!,
  }));
}

/** Returns a piece to stock, once, if it left stock with the contract. */
function bringBack(context: Context, custody: CustodiaJson): void {
  const { quantidade = 1, serialId, serialNumber = "" } = custody;
  const produtoId = leftAs(context, custody);
  const parts = partsOfKit(context, custody);
  const serial = serialId ? { ids: [serialId], serialNumbers: [serialNumber] } : undefined;
  if (parts.length) moveStock(context, documentOf(custody), parts);
  else if (produtoId)
    moveStock(context, documentOf(custody), [
      { lineId: custody.id!, produtoId, quantidade, ...(serial && { serial }) },
    ]);
  else if (serialId) setSerialStatus(context, [serialId], "SERIAL_STATUS_AVAILABLE");
}

/** Gives some of the pieces that share a record one of their own, since the customer keeps the others. */
function apart(context: Context, custody: CustodiaJson, quantidade = 0): CustodiaJson {
  const { id = "", ...rest } = custody;
  const left = round(Number(custody.quantidade ?? 1) - quantidade, 6);
  if (!quantidade || !left || custody.serialId) return custody;
  if (left < 0)
    throw invalid(`O cliente tem ${quantityText(custody.quantidade ?? 1)} de ${custody.produtoNome}.`, "quantidade");
  custodies(context).update(id, { ...custody, quantidade: left });
  return custodies(context).create({ ...rest, quantidade, numero: custodies(context).nextNumber("numero", {}) });
}

rule(method.devolver, ({ id = "", obs = "", condicaoDevolucao = "", quantidade }, context) =>
  context.transaction(() => {
    const custody = custodies(context).get(id);
    const isOver = ({ status }: CustodiaJson) => status === "CUSTODIA_STATUS_DEVOLVIDA";
    if (isOver(custody)) {
      demandOwnWork(context, CustodiaSchema, id, isOver, "A devolução deste equipamento já foi registrada");
      return { custodia: custody };
    }
    demandActive(custody);
    if (condicaoDevolucao.trim().length < 3)
      throw invalid("Informe a condição do equipamento na devolução.", "condicaoDevolucao");
    const returned = apart(context, custody, quantidade);
    bringBack(context, returned);
    const ended = end(context, returned, "CUSTODIA_STATUS_DEVOLVIDA", {
      condicaoDevolucao,
      obs: obs.trim() || custody.obs,
    });
    return { custodia: told(context, ended) };
  }),
);

/** What is written off for less than it costs may have been paid, or is at somebody's home. */
function tellUncharged(context: Context, custody: CustodiaJson, charged: Cents): void {
  const { numero, produtoId = "", produtoNome, clienteNome, quantidade = 1, valorReposicao } = custody;
  const product = context.records(ProdutoSchema).find(produtoId);
  const price = Math.max(Number(valorReposicao ?? 0), product ? listPrice(context, {}, product) : 0);
  tellTakenBack(context, {
    what: `Custódia ${numero}, ${produtoNome} com ${clienteNome}: baixa sem cobrança`,
    amount: lineTotal(price, quantidade) - charged,
    actionUrl: "/custodias",
    isUsual: true,
  });
}

/** Writes a lost or broken piece off, and charges it, only once. */
function writeOff(
  context: Context,
  { id: askedId = "", motivo = "", quantidade, ...charge }: MarcarPerdidoRequestJson,
  status: "CUSTODIA_STATUS_PERDIDA" | "CUSTODIA_STATUS_DANIFICADA",
): CustodiaJson {
  const { gerarContasReceber = false, valorCobradoReposicao = 0 } = charge;
  return context.transaction(() => {
    const known = custodies(context).get(askedId);
    if (known.status === status) return known;
    demandActive(known);
    const isLost = status === "CUSTODIA_STATUS_PERDIDA";
    if (motivo.trim().length < 3)
      throw invalid(isLost ? "Informe o motivo da perda." : "Informe o motivo do dano.", "motivo");
    const cents = toCents(valorCobradoReposicao);
    if (gerarContasReceber && cents <= 0) throw invalid("Informe o valor a cobrar.", "valorCobradoReposicao");
    const custody = apart(context, known, quantidade);
    const { id = "" } = custody;
    const [title] = gerarContasReceber
      ? makeTitles(context, { tipo: "rec", origem: "CUSTODIA", origemId: id }, [
          {
            key: id,
            descricao: `${isLost ? "Perda" : "Dano"}: ${custody.produtoNome}${custody.serialNumber ? `, série ${custody.serialNumber}` : ""}`,
            valor: fromCents(cents),
            vencimento: startOf(today()),
            pessoaId: custody.clienteId,
            pessoaNome: custody.clienteNome,
            pessoaCpfCnpj: custody.clienteCpfCnpj,
          },
        ])
      : [];
    if (custody.serialId)
      setSerialStatus(
        context,
        [custody.serialId],
        isLost ? "SERIAL_STATUS_LOST" : "SERIAL_STATUS_DAMAGED",
        holderOf(custody),
      );
    const ended = end(context, custody, status, {
      motivoBaixa: motivo.trim(),
      ...(title && { valorCobradoReposicao: fromCents(cents), contasReceberId: title.id }),
    });
    tellUncharged(context, ended, title ? cents : 0);
    return told(context, ended);
  });
}
rule(method.marcarPerdido, (request, context) => ({ custodia: writeOff(context, request, "CUSTODIA_STATUS_PERDIDA") }));
rule(method.marcarDanificado, (request, context) => ({
  custodia: writeOff(context, request, "CUSTODIA_STATUS_DANIFICADA"),
}));

rule(method.substituirEquipamento, ({ id = "", serialId = "", motivo = "", danificado = false }, context) =>
  context.transaction(() => {
    const custody = custodies(context).get(id);
    demandActive(custody);
    const serial = context.records(SerialSchema).find(serialId);
    if (!serial || serial.productId !== custody.produtoId)
      throw invalid("Escolha outra unidade do mesmo produto.", "serialId");
    const produtoId = danificado ? leftAs(context, custody) : undefined;
    // An exchange leaves the stock as it is, unless the returned piece is damaged: then there is one less.
    if (produtoId)
      moveStock(context, documentOf(custody), [
        {
          lineId: id,
          produtoId,
          quantidade: -1,
          estoqueId: serial.stockId,
          serial: { ids: [serialId], serialNumbers: [serial.serialNumber!] },
        },
      ]);
    setSerialStatus(context, [serialId], "SERIAL_STATUS_LOANED", {
      ...(!produtoId && { from: "SERIAL_STATUS_AVAILABLE" }),
      ...holderOf(custody),
    });
    if (custody.serialId)
      setSerialStatus(
        context,
        [custody.serialId],
        danificado ? "SERIAL_STATUS_DAMAGED" : "SERIAL_STATUS_AVAILABLE",
        danificado ? holderOf(custody) : {},
      );
    const custodiaAntiga = end(context, custody, "CUSTODIA_STATUS_SUBSTITUIDA", {
      motivoBaixa: motivo.trim() || `Substituído pela série ${serial.serialNumber}`,
    });
    if (danificado) tellUncharged(context, custodiaAntiga, 0);
    // Drop the fiscal note of the returned unit; the new one gets its own.
    const {
      id: _1,
      encerradaEm: _2,
      motivoBaixa: _3,
      nfRetornoId: _4,
      nfRetornoChave: _5,
      nfRemessaId: _6,
      nfRemessaChave: _7,
      ...rest
    } = custody;
    const custodiaNova = custodies(context).create({
      ...rest,
      numero: custodies(context).nextNumber("numero", {}),
      status: ACTIVE,
      serialId,
      serialNumber: serial.serialNumber,
      entregueEm: startOf(today()),
    });
    return {
      custodiaAntiga: custodies(context).update(id, { ...custodiaAntiga, substituidaPorId: custodiaNova.id }),
      custodiaNova,
    };
  }),
);

rule(method.reativar, ({ id = "", motivo = "" }, context) =>
  context.transaction(() => {
    const custody = custodies(context).get(id);
    if (!custody.status || custody.status === ACTIVE) return { custodia: custody };
    if (custody.status === "CUSTODIA_STATUS_SUBSTITUIDA")
      throw invalid("O equipamento foi substituído: a custódia continua com o novo.");
    const isBack = custody.status === "CUSTODIA_STATUS_DEVOLVIDA";
    const isTakenOut = isBack && leftAs(context, custody) && !movementOf(context, documentOf(custody), id);
    if (isMistake(custody) || isTakenOut)
      throw invalid(`${custody.produtoNome} foi retirado do pedido ou contrato. Inclua-o lá de novo.`);
    if (motivo.trim().length < 3) throw invalid("Informe o motivo.", "motivo");
    if (custody.contasReceberId)
      takeBackTitles(context, { origem: "CUSTODIA", origemId: id }, `Custódia reativada: ${motivo.trim()}`);
    if (isBack) reverseStock(context, documentOf(custody));
    if (custody.serialId) setSerialStatus(context, [custody.serialId], "SERIAL_STATUS_LOANED", holderOf(custody));
    // Drop former notes, which stay in the history, so that the next step gets a note of its own.
    const {
      encerradaEm: _1,
      contasReceberId: _2,
      valorCobradoReposicao: _3,
      condicaoDevolucao: _4,
      nfRetornoId: _5,
      nfRetornoChave: returned,
      ...rest
    } = custody;
    // With a valid return note the piece has come back, and leaves with a new note.
    const shipment = returned ? { nfRemessaId: "", nfRemessaChave: "" } : {};
    const active = custodies(context).update(id, {
      ...rest,
      ...shipment,
      status: ACTIVE,
      motivoBaixa: motivo.trim(),
    });
    return { custodia: told(context, active) };
  }),
);

rule(method.create, ({ custodia = {} }, context, generic) =>
  context.transaction(() => ({ custodia: begun(context, generic({ custodia }).custodia!) })),
);

/** What was lent, and to whom, follows from the line that lent it. */
const lentFacts = ["itemId", "contratoId", "clienteId", "produtoId", "produtoNome", "quantidade", "serialId"] as const;

rule(method.update, (request, context, generic) => {
  const stored = custodies(context).get(request.id || request.custodia?.id || "");
  if (!stored.itemId) return generic(request);
  const facts = Object.fromEntries(lentFacts.map((name) => [name, stored[name]]));
  return generic({ ...request, custodia: { ...request.custodia, ...facts } });
});

/** A unit is with one customer at a time, and for sale to nobody meanwhile. */
function handOver(context: Context, custody: CustodiaJson): void {
  const { id, serialId = "", serialNumber } = custody;
  if (!serialId || (custody.status ?? ACTIVE) !== ACTIVE) return;
  const other = custodies(context)
    .list({ match: { serialId, status: ACTIVE } })
    .find((one) => one.id !== id);
  if (other) throw new Refusal(409, "SERIE_INDISPONIVEL", `A série ${serialNumber} já está com ${other.clienteNome}.`);
  setSerialStatus(context, [serialId], "SERIAL_STATUS_LOANED", holderOf(custody));
}
beforeRestoring(CustodiaSchema, handOver);

/** Prepares a custody made by hand: number, status and the customer's data are set by the gateway. */
function begun(context: Context, custody: CustodiaJson): CustodiaJson {
  const person = context.records(PersonSchema).find(custody.clienteId ?? "");
  const { produtoId: productId = "", serialNumber = "" } = custody;
  // The form takes the number as it is typed.
  const unit =
    productId && serialNumber
      ? context.records(SerialSchema).first({ match: { productId, serialNumber: cleanSerial(serialNumber) } })
      : undefined;
  const next = custodies(context).update(custody.id!, {
    ...custody,
    ...(unit && { serialId: unit.id, serialNumber: unit.serialNumber }),
    ...(person && !custody.clienteEndUf && clientOf(partyOf(person))),
    numero: custody.numero || custodies(context).nextNumber("numero", {}),
    status: ACTIVE,
    entregueEm: custody.entregueEm ?? startOf(today()),
  });
  handOver(context, next);
  return next;
}

/** Refuses to delete a custody while the customer still has the equipment. */
rule(method.delete, ({ id = "", hard }, context, generic) => {
  const { status, itemId, produtoNome, serialId } = custodies(context).get(id);
  if (status === ACTIVE && itemId)
    throw invalid(`${produtoNome} está com o cliente. Registre a devolução, ou tire o item do contrato.`);
  return context.transaction(() => {
    if (status === ACTIVE && serialId) setSerialStatus(context, [serialId], "SERIAL_STATUS_AVAILABLE");
    return generic({ id, hard });
  });
});

// --- Questions of other screens

rule(method.validarSerialEmUso, ({ serialId = "", excluirContratoId = "" }, context) => {
  const except = excluirContratoId
    ? firstIdOf(orders(context).find(excluirContratoId) ?? { id: excluirContratoId })
    : "";
  const found = serialId
    ? custodies(context)
        .list({ match: { serialId, status: ACTIVE } })
        .find(({ contratoId }) => contratoId !== except)
    : undefined;
  return { emUso: Boolean(found), contratoNumeroEmUso: found?.contratoNumero, clienteNomeEmUso: found?.clienteNome };
});
const ofContract = (context: Context, id = "") =>
  custodies(context).list({ match: { contratoId: firstIdOf(orders(context).find(id) ?? { id }) } });
rule(method.contratoTemAtivoEmUso, ({ contratoId }, context) => {
  const active = ofContract(context, contratoId).filter(({ status }) => status === ACTIVE);
  return { temAtivoEmUso: active.length > 0, serialNumbers: active.flatMap(({ serialNumber }) => serialNumber || []) };
});
rule(method.atualizaNfRemessaContrato, ({ contratoId, nfRemessaId = "", nfRemessaChave = "" }, context) =>
  context.transaction(() => {
    const changed = ofContract(context, contratoId).filter(
      (custody) => custody.status === ACTIVE && custody.nfRemessaId !== nfRemessaId,
    );
    for (const custody of changed) custodies(context).update(custody.id!, { ...custody, nfRemessaId, nfRemessaChave });
    return { atualizados: changed.length };
  }),
);

// --- Notes and the term

const ORIGIN = "custodia:";
const originOf = (id: string) => `${ORIGIN}${id}`;
/** Equipment that is lent or rented out is not sold, also where the customer replaces its value: no such note is taxed. */
const withoutSale = (context: Context): ImpostosJson => ({
  manual: true,
  icms: { cst: issuerOf(context).regime === "NORMAL" ? "41" : "400" },
  ibsCbs: { cClassTrib: "410999" },
});

const isOutside = (context: Context, { endUf }: NfePessoaJson) =>
  Boolean(endUf) && endUf !== context.orgs.find(context.orgId)?.endUf;

/** Stores the keys of fiscal notes in their custodies; a cancelled note is removed. */
followNotes((context, { id: noteId, origens = [], situacao = "", chave }) => {
  const isGone = ["", "CANCELADA", "INUTILIZADA"].includes(situacao);
  const key = situacao === "AUTORIZADA" ? chave : undefined;
  for (const origin of origens.filter((one) => one.startsWith(ORIGIN))) {
    const custody = custodies(context).find(origin.slice(ORIGIN.length));
    if (!custody || !noteId) continue;
    const note = isGone ? {} : { id: noteId, chave: key };
    if (custody.nfRemessaId === noteId && (isGone || custody.nfRemessaChave !== key))
      custodies(context).update(custody.id!, { ...custody, nfRemessaId: note.id, nfRemessaChave: note.chave });
    if (custody.nfRetornoId === noteId && (isGone || custody.nfRetornoChave !== key))
      custodies(context).update(custody.id!, { ...custody, nfRetornoId: note.id, nfRetornoChave: note.chave });
  }
});

/** Issues the delivery note for all lent equipment of a contract that has none yet. */
rule(method.emitirNfRemessa, ({ contratoId = "" }, context) => {
  context.demand("fiscal.nfe.cria");
  return context.transaction(() => {
    const out = ofContract(context, contratoId).filter(({ status }) => status === ACTIVE);
    const list = out.filter(({ nfRemessaId, nfRemessaChave }) => !nfRemessaId && !nfRemessaChave);
    const [first] = list;
    if (!first)
      throw invalid(
        out.length
          ? "Todos os equipamentos deste contrato já têm a nota de remessa."
          : "Nenhum equipamento deste contrato está com o cliente.",
      );
    const person = context.records(PersonSchema).find(first.clienteId ?? "");
    if (!person) throw invalid("O cliente não está mais no cadastro.");
    const pessoa = recipientFrom(person, first.clienteEndUf);
    const alike = Map.groupBy(list, ({ produtoId, valorReposicao }) => `${produtoId} ${valorReposicao}`);
    const note = makeNote(context, "nfe", {
      tipoOperacao: "s",
      naturezaOperacao: "REMESSA DE BEM EM COMODATO OU LOCACAO",
      pessoa,
      origens: list.map(({ id }) => originOf(id!)),
      estoquePeloPedido: true,
      produtos: [...alike.values()].map((group) => ({
        produtoId: group[0]!.produtoId,
        produtoNome: group[0]!.produtoNome,
        quantidade: round(
          group.reduce((total, { quantidade }) => total + (quantidade || 1), 0),
          4,
        ),
        valorUnitario: group[0]!.valorReposicao,
        cfop: isOutside(context, pessoa) ? "6908" : "5908",
        impostos: withoutSale(context),
      })),
    });
    for (const custody of list) custodies(context).update(custody.id!, { ...custody, nfRemessaId: note.id });
    return { nfRemessaId: note.id, itens: list.length };
  });
});

async function noteOf(context: Context, id: string, only: boolean, kind: "return" | "loss"): Promise<CustodiaJson> {
  const noteId = context.transaction(() => {
    const custody = custodies(context).get(id);
    const wanted: CustodiaStatusJson[] =
      kind === "return"
        ? ["CUSTODIA_STATUS_DEVOLVIDA", "CUSTODIA_STATUS_SUBSTITUIDA"]
        : ["CUSTODIA_STATUS_PERDIDA", "CUSTODIA_STATUS_DANIFICADA"];
    if (!wanted.includes(custody.status!))
      throw invalid(
        kind === "return" ? "Registre antes a devolução do equipamento." : "Registre antes a perda ou o dano.",
      );
    if (custody.nfRetornoId) return custody.nfRetornoId;
    const person = context.records(PersonSchema).find(custody.clienteId ?? "");
    if (!person) throw invalid("O cliente não está mais no cadastro.");
    const pessoa = recipientFrom(person, custody.clienteEndUf);
    const [inside, outside] = kind === "return" ? ["1909", "2909"] : ["5949", "6949"];
    const note = makeNote(context, "nfe", {
      tipoOperacao: kind === "return" ? "e" : "s",
      naturezaOperacao: kind === "return" ? "RETORNO DE COMODATO OU LOCACAO" : "BAIXA DE BEM EM COMODATO OU LOCACAO",
      pessoa,
      origens: [originOf(id)],
      estoquePeloPedido: true,
      produtos: [
        {
          produtoId: custody.produtoId,
          produtoNome: custody.produtoNome,
          quantidade: custody.quantidade || 1,
          valorUnitario: custody.valorReposicao || custody.valorCobradoReposicao,
          cfop: isOutside(context, pessoa) ? outside : inside,
          impostos: withoutSale(context),
        },
      ],
    });
    custodies(context).update(id, { ...custody, nfRetornoId: note.id });
    return note.id!;
  });
  if (!only) await issueNote(context, noteId);
  return custodies(context).get(id);
}
rule(
  method.emitirNfRetorno,
  async ({ id = "", apenasGerar = false }, context) => (
    context.demand("fiscal.nfe.cria"),
    { custodia: await noteOf(context, id, apenasGerar, "return") }
  ),
);
rule(
  method.emitirNfPerda,
  async ({ id = "", apenasGerar = false }, context) => (
    context.demand("fiscal.nfe.cria"),
    { custodia: await noteOf(context, id, apenasGerar, "loss") }
  ),
);

const byContract = ({ contratoNumeroExterno: number }: CustodiaJson) => (number ? `, pelo contrato nº ${number},` : "");

const deliveryTerm = (first: CustodiaJson) => ({
  titulo: "Termo de custódia de equipamento",
  texto: `O cliente recebe${byContract(first)} os equipamentos abaixo. Eles continuam da empresa: o cliente os conserva, usa no endereço deste termo e devolve ao fim do contrato. Em caso de perda ou dano, vale o valor de reposição.`,
});

/** The text that both sides sign when the equipment was returned, lost or replaced. */
function endTerm(first: CustodiaJson, list: readonly CustodiaJson[]): { titulo: string; texto: string } {
  const lent = `Os equipamentos abaixo, que estavam com o cliente${byContract(first)}`;
  const reasons = [...new Set(list.flatMap(({ motivoBaixa }) => motivoBaixa || []))].join("; ");
  const because = reasons && ` Motivo: ${reasons}.`;
  const charged = sum(
    list.map(({ contasReceberId, valorCobradoReposicao }) => contasReceberId && valorCobradoReposicao),
  );
  const charge = charged ? ` Pela reposição, o cliente paga ${formataDinheiro(charged)}.` : "";
  if (first.status === "CUSTODIA_STATUS_PERDIDA")
    return {
      titulo: "Termo de perda de equipamento",
      texto: `${lent} foram perdidos e não voltaram à empresa.${because}${charge}`,
    };
  if (first.status === "CUSTODIA_STATUS_DANIFICADA")
    return { titulo: "Termo de dano em equipamento", texto: `${lent} foram danificados.${because}${charge}` };
  if (first.status === "CUSTODIA_STATUS_SUBSTITUIDA")
    return {
      titulo: "Termo de substituição de equipamento",
      texto: `${lent} foram substituídos: a primeira série voltou à empresa, e a segunda está com o cliente nas mesmas condições.${because}`,
    };
  const state = first.condicaoDevolucao ? ` nesta condição: ${first.condicaoDevolucao}` : "";
  return { titulo: "Termo de devolução de equipamento", texto: `${lent} foram devolvidos${state}.` };
}

/** The custody that replaces this one with another unit. */
function successorOf(context: Context, { status, itemId, numero = 0, substituidaPorId }: CustodiaJson) {
  if (status !== "CUSTODIA_STATUS_SUBSTITUIDA") return undefined;
  if (substituidaPorId) return custodies(context).find(substituidaPorId);
  const later = itemId ? custodies(context).list({ match: { itemId } }) : [];
  return later.filter((one) => Number(one.numero) > numero).sort((a, b) => Number(a.numero) - Number(b.numero))[0];
}

rule(method.imprimirCustodia, async ({ ids = [], tipo }, context) => {
  const list = [...new Set(ids)].map((id) => custodies(context).get(id));
  if (!list.length) throw invalid("Escolha as custódias do termo.", "ids");
  const [first] = list as [CustodiaJson];
  if (
    list.some(
      ({ clienteId, contratoId, status }) =>
        clienteId !== first.clienteId || contratoId !== first.contratoId || status !== first.status,
    )
  )
    throw invalid("Um termo é de um cliente, um contrato e uma situação.", "ids");
  const org = context.orgs.find(context.orgId);
  const isDelivery =
    tipo === "TIPO_TERMO_CUSTODIA_ENTREGA" || (first.status === ACTIVE && tipo !== "TIPO_TERMO_CUSTODIA_DEVOLUCAO");
  const { titulo, texto } = isDelivery ? deliveryTerm(first) : endTerm(first, list);
  const data = {
    termo: [
      {
        ...first,
        titulo,
        empresa: org?.name,
        empresaCnpj: org?.cpfCnpj,
        endereco: [
          first.clienteEndEndereco,
          first.clienteEndNumero,
          first.clienteEndBairro,
          first.clienteEndCidade,
          first.clienteEndUf,
        ]
          .filter(Boolean)
          .join(", "),
        texto,
        itens: list.map((custody) => ({
          produtoNome: custody.produtoNome,
          serialNumber: [custody.serialNumber, !isDelivery && successorOf(context, custody)?.serialNumber]
            .filter(Boolean)
            .join(" → "),
          quantidade: custody.quantidade,
          valorReposicao: custody.valorReposicao,
        })),
      },
    ],
  };
  const answer = await reportAnswer(context, { modulo: "custodia_termo", data });
  return { data: answer.data, modulo: "custodia_termo" };
});
