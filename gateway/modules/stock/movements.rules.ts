/** Manual entries and exits of stock: lines are added one by one; finalising moves the goods and creates the payables, once. */
import { AjusteEstoqueSchema } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import {
  StockMovementSchema,
  StockMovementService,
  type ItemJson,
  type NotedGoodsJson,
  type ParcelaJson,
  type StockMovementJson,
} from "#schema/stockmovement/stock_movement_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, lineTotal, round, toCents } from "../../../src/core/money/money.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { isStanding, type StockSource } from "../../../src/modules/stock/shared/sources.ts";
import { demandOwnWork, demandSeen, writersOf } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { oneByOne } from "../../core/imports.ts";
import { demandFewLines } from "../../core/limits.ts";
import { earlierPieces, inPieces } from "../../core/pieces.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { boundMoment } from "../../core/zone.ts";
import { demandPostable } from "../cash/shared/chart.ts";
import { placesOf, purchasePlaces } from "../cash/shared/usualPlaces.ts";
import { keepLastPrice, recallLastPrices } from "../products/shared/change.ts";
import { notes } from "../nfe/shared/notes.ts";
import { costsOf, followDeliveries } from "../nfe/shared/stock.ts";
import { lowerPayable, makeTitles, raisePayable, takeBackTitles, titlesOf } from "../titles/shared/titles.ts";
import { tellUnproven } from "../titles/shared/unproven.ts";
import {
  amountsOf,
  asNoted,
  costWith,
  divide,
  isFrom,
  meantBy,
  stillThere,
  whenExpected,
  type Came,
} from "./shared/cameBefore.ts";
import { foundEarlier, keepCounted } from "./shared/countedBefore.ts";
import { refuseKit } from "./shared/kits.ts";
import { stockLocation } from "./shared/locations.ts";
import {
  movementOf,
  moveStock,
  recostStock,
  reverseStock,
  type StockDocument,
  type StockLine,
} from "./shared/moveStock.ts";
import { returnEntered } from "./shared/returnEntered.ts";
import { DAYS_BY_HAND, isSameGoods, movedBy, movedFirst } from "./shared/sameGoods.ts";
import { ownCode } from "../products/shared/find.ts";

const movements = (context: Context) => context.records(StockMovementSchema);
/**
 * Only OUTPUT is an exit; whatever else the type holds is treated as an entry, here and in the
 * checks below.
 */
const nameOf = ({ type }: StockMovementJson) => (type === "OUTPUT" ? "Saída" : "Entrada");
const labelOf = (movement: StockMovementJson) => `${nameOf(movement)} nº ${movement.numero}`;
/** Origin of the titles. */
const ORIGIN = "ENTRADA";

/**
 * Names the document to the stock. Moving, reversing, looking up and recosting all go through
 * this, so origem and origemId must stay the same for as long as the document lives; otherwise its
 * movements would not be found again.
 */
const documentOf = (movement: StockMovementJson): StockDocument => ({
  origem: "MANUAL",
  origemId: movement.id!,
  origemNumero: String(movement.numero ?? ""),
  referencia: labelOf(movement),
  motivo: movement.motivo,
  pessoaId: movement.pessoa?.id,
  pessoaNome: movement.pessoa?.nome,
});

/**
 * Refuses the two closed states only, so a document without any state still counts as open.
 */
function demandPending(movement: StockMovementJson): void {
  if (movement.situacao === "FINALIZADA")
    throw new Refusal(
      409,
      "FINALIZADA",
      `${labelOf(movement)} está finalizada e não muda mais. Cancele-a se algo estiver errado.`,
    );
  if (movement.situacao === "CANCELADA") throw new Refusal(409, "CANCELADA", `${labelOf(movement)} foi cancelada.`);
}

/**
 * Computes the totals anew from price and quantity, whatever was sent. The sum is made in cents
 * from the same line totals that are shown: 3 at 2.50 and 2 at 1.00 give 750 + 200 = 950 cents,
 * stored as 9.50.
 */
const withTotals = (movement: StockMovementJson): StockMovementJson => {
  const produtos = (movement.produtos ?? []).map((item) => ({
    ...item,
    total: fromCents(lineTotal(item.valorUnitario, item.quantidade)),
  }));
  const cents = produtos.reduce((sum, item) => sum + lineTotal(item.valorUnitario, item.quantidade), 0);
  return { ...movement, produtos, total: fromCents(cents) };
};

/** What goes into the stock and is owed, for detecting changes. */
const contentsOf = ({ pessoa = {}, parcelas = [], produtos = [] }: StockMovementJson) => [
  pessoa.id || pessoa.nome || "",
  parcelas.map(({ vencimento = "", valor }) => [vencimento && dayOf(vencimento), toCents(valor)]),
  produtos.map((item) => [productIdOf(item), item.quantidade ?? 0, item.valorUnitario ?? 0]),
];

/** Numbers the instalments: "1/3". Their payables are linked when the document is finalised. */
const numbered = (parcelas: readonly ParcelaJson[] = []): ParcelaJson[] =>
  parcelas.map(({ contaPagarId: _1, ...parcela }, index) => ({
    ...parcela,
    numero: `${index + 1}/${parcelas.length}`,
  }));

/**
 * Every change of the lines goes through here: the document is read, checked, changed and stored
 * with new totals within one transaction. The callback gets a copy of the list and returns the new
 * one; if it throws, nothing is stored.
 */
function changeItems(
  context: Context,
  id: string,
  change: (items: ItemJson[], movement: StockMovementJson) => ItemJson[],
): { stockMovement: StockMovementJson } {
  return context.transaction(() => {
    const movement = movements(context).get(id);
    demandPending(movement);
    const produtos = change([...(movement.produtos ?? [])], movement);
    const next = withTotals({ ...movement, produtos, userName: writersOf(context, movement.userName) });
    return { stockMovement: movements(context).update(id, next, { version: false }) };
  });
}

/** Prepares a line for storing, with data of the register. */
function itemOf(context: Context, item: ItemJson): ItemJson {
  const product = context.records(ProdutoSchema).find(productIdOf(item));
  if (!product) throw notFound("O produto não está mais no cadastro.");
  refuseKit(product, "item.produtoId");
  // Rounding comes first, so 0.0000001 counts as zero and is refused. The test is negated because
  // a missing quantity becomes NaN, for which every comparison is false.
  if (!(round(Number(item.quantidade), 6) > 0))
    throw invalid("A quantidade deve ser maior que zero.", "item.quantidade");
  // A name or unit sent with the line wins over the register, but the code and the serial control
  // are always those of the product. A line that has an id keeps it, which lets a repeated request
  // find its line again.
  return {
    ...item,
    id: item.id || newId(),
    produtoNome: item.produtoNome || product.nome,
    un: item.un || product.un,
    codigo: ownCode(product),
    hasSerialControl: product.hasSerialControl,
  };
}

rule(
  StockMovementService.method.list,
  ({ types = [], situacao, createdAtGte, createdAtLte, ...request }, _context, generic) => {
    // All the filters are added to the conditions that the caller sent, and none replaces them. An
    // empty list of types or an unspecified state adds no condition, so it matches everything.
    const conditions = [
      ...(request.filter?.conditions ?? []),
      ...(types.length ? [{ fieldName: "type", operator: "IN" as const, value: types.join(",") }] : []),
      ...(situacao && situacao !== "NAO_ESPECIFICADA" ? [{ fieldName: "situacao", value: situacao }] : []),
      ...(createdAtGte ? [{ fieldName: "createdAt", operator: "GTE" as const, value: boundMoment(createdAtGte) }] : []),
      ...(createdAtLte ? [{ fieldName: "createdAt", operator: "LTE" as const, value: boundMoment(createdAtLte) }] : []),
    ];
    // Newest first, unless the caller asks for an order of his own.
    const orderBy = request.filter?.orderBy?.length
      ? request.filter.orderBy
      : [{ fieldName: "createdAt", direction: "DESC" as const }];
    return generic({ ...request, filter: { ...request.filter, conditions, orderBy } });
  },
);

rule(StockMovementService.method.create, ({ stockMovement = {} }, context) => {
  const { type, pessoa, motivo, obs, planoContaId, planoContaNome, batchId, parcelas, produtos = [] } = stockMovement;
  demandPostable(context, planoContaId, "stockMovement.planoContaId");
  demandFewLines(StockMovementSchema, "produtos", produtos);
  // The number is drawn and the document stored in one transaction. Numbers run separately for
  // each type, so an entry nº 5 and an exit nº 5 can both exist.
  return context.transaction(() => {
    const { user } = context.caller;
    // Built member by member from what was sent, so a copied document cannot bring along its
    // state, number, totals, writer or links to notes and counts.
    const record: StockMovementJson = {
      type,
      pessoa,
      motivo,
      obs,
      planoContaId,
      planoContaNome,
      batchId,
      parcelas: numbered(parcelas),
      // Copies only the lines of another document, without its serial numbers and batches.
      produtos: produtos.map(({ serial: _1, batch: _2, ...item }) => itemOf(context, { ...item, id: newId() })),
      situacao: "PENDENTE",
      numero: movements(context).nextNumber("numero", { type }),
      userId: user?.id,
      userName: user?.name,
    };
    return { stockMovement: movements(context).create(withTotals(record)) };
  });
});

rule(StockMovementService.method.update, ({ id = "", stockMovement = {}, updateMask }, context) =>
  context.transaction(() => {
    const stored = movements(context).get(id || stockMovement.id || "");
    // The type cannot be changed after creation, as the number belongs to it. Instalments are
    // numbered again from their place in the list, and links to payables that were sent are
    // dropped.
    const sent = { ...stockMovement, type: stored.type, parcelas: numbered(stockMovement.parcelas) };
    const next = { ...changed(StockMovementSchema, stored, sent, updateMask), id: stored.id };
    // Missing members and empty ones count as equal. Both lists of instalments go through
    // numbered, which drops the links to payables: a finalised document has them and the repeated
    // request may not, and that must not look like a change.
    const isSame =
      ["pessoa", "motivo", "obs", "planoContaId", "planoContaNome", "batchId"].every(
        (member) =>
          JSON.stringify(next[member as keyof StockMovementJson] ?? "") ===
          JSON.stringify(stored[member as keyof StockMovementJson] ?? ""),
      ) && JSON.stringify(numbered(next.parcelas)) === JSON.stringify(numbered(stored.parcelas));
    // Finalised already: a retry after a lost answer changes nothing.
    if (isSame) return { stockMovement: stored };
    // The account is only checked when it changes, so a document whose account can no longer be
    // posted to may still have its other members edited.
    if ((next.planoContaId || "") !== (stored.planoContaId || ""))
      demandPostable(context, next.planoContaId, "stockMovement.planoContaId");
    demandPending(stored);
    const userName = writersOf(context, stored.userName);
    return { stockMovement: movements(context).update(stored.id!, { ...next, userName }) };
  }),
);

rule(StockMovementService.method.delete, async (request, context, generic) =>
  inTurn(context, () => {
    const movement = movements(context).get(request.id ?? "");
    if (movement.situacao === "FINALIZADA")
      throw invalid(`${labelOf(movement)} está finalizada. Cancele em vez de excluir.`);
    // A pending document may still own titles and movements from a finalisation that was refused
    // and could not be undone completely. They go back first, in the same transaction, so a
    // refusal there keeps the document.
    return context.transaction(() => {
      takeBackTitles(context, { origem: ORIGIN, origemId: movement.id! }, "Exclusão", { remove: true });
      reverseStock(context, documentOf(movement));
      return generic({ id: movement.id });
    });
  }),
);

rule(StockMovementService.method.addProduto, ({ movementId = "", item = {} }, context) =>
  changeItems(context, movementId, (items) => {
    // A line sent without an id gets a new one here, so it is always appended; only a line that
    // brings its own id can replace another.
    const entered = itemOf(context, item);
    const known = items.findIndex(({ id }) => id === entered.id);
    // Replace the line: a retry after a lost answer may have other values.
    if (known >= 0) return items.with(known, entered);
    const more = [...items, entered];
    demandFewLines(StockMovementSchema, "produtos", more);
    return more;
  }),
);

rule(StockMovementService.method.updateProduto, ({ movementId = "", itemId = "", item = {} }, context) =>
  changeItems(context, movementId, (items) => {
    const place = items.findIndex(({ id }) => id === itemId);
    if (place < 0) throw notFound("Este item não está mais no documento.");
    // Only these five members are taken from the request, so a line cannot be turned into another
    // product. Quantity, price and remark are replaced even when missing, and a missing quantity
    // is then refused by itemOf; serial and batch stay as stored unless sent.
    const { quantidade, valorUnitario, obs, serial, batch } = item;
    const stored = items[place];
    return items.with(
      place,
      itemOf(context, {
        ...stored,
        quantidade,
        valorUnitario,
        obs,
        serial: serial ?? stored.serial,
        batch: batch ?? stored.batch,
      }),
    );
  }),
);

rule(StockMovementService.method.deleteProduto, ({ movementId = "", itemId = "" }, context) =>
  changeItems(context, movementId, (items, movement) => {
    // The line may have stayed moved after a refused finalisation. It has to go back while its id
    // is still known, and if that is refused, the line remains in the document.
    reverseStock(context, documentOf(movement), [itemId]);
    return items.filter(({ id }) => id !== itemId);
  }),
);

/** Creates the payables of an entry, once, and links them to the instalments. */
function withPayables(context: Context, movement: StockMovementJson): StockMovementJson {
  const { id = "", produtos = [], parcelas = [], pessoa, type } = movement;
  // An exit owes nothing: no titles are made for it, and its instalments end up without a link.
  const owed = type === "OUTPUT" ? [] : parcelas;
  // A single product that is not a material makes the whole purchase an ordinary one, as all
  // payables of the entry share the same usual places.
  const isMaterial = produtos.every(({ produtoId = "" }) => context.records(ProdutoSchema).find(produtoId)?.insumo);
  const amount = addCents(owed.map(({ valor }) => toCents(valor)));
  // The key of each title is the place of its instalment, counted from 1, and the result is read
  // back by the same place. The order of the instalments therefore must not change between here
  // and the linking below.
  const titles = makeTitles(
    context,
    { tipo: "pag", origem: ORIGIN, origemId: id },
    owed.map(({ numero, vencimento, valor }, index) => ({
      key: String(index + 1),
      descricao: `${labelOf(movement)}${pessoa?.nome ? ` de ${pessoa.nome}` : ""}`,
      parcela: numero,
      parcelas: parcelas.length,
      vencimento,
      valor,
      pessoaId: pessoa?.id,
      pessoaNome: pessoa?.nome,
      pessoaCpfCnpj: pessoa?.cpfCnpj,
      ...placesOf(movement, purchasePlaces(context, isMaterial)),
    })),
  );
  tellUnproven(context, { what: labelOf(movement), amount, supplier: pessoa?.nome });
  return { ...movement, parcelas: parcelas.map((parcela, index) => ({ ...parcela, contaPagarId: titles[index]?.id })) };
}

/** Reverses what the document has moved; what a count has found stays. */
function takeBack(context: Context, movement: StockMovementJson, lineIds?: readonly string[]): void {
  const back = reverseStock(context, documentOf(movement), lineIds);
  // These goods were already in the result of that count, so what is returned here is handed to it
  // as well, just as move does when the goods are booked.
  if (movement.contagemId) keepCounted(context, movement.contagemId, back);
}

/** Locks the document, and creates its payables. */
function begin(context: Context, movement: StockMovementJson): void {
  // Checked again within the booking, since the state that counts is the one at the moment when
  // the first step runs.
  demandPending(movement);
  const { id = "", produtos = [], parcelas = [], pessoa, type } = movement;
  if (!produtos.length) throw invalid(`${labelOf(movement)} não tem produtos.`, "produtos");
  // Only entries need a supplier for their instalments, as those of an exit never become payables.
  if (type !== "OUTPUT" && parcelas.length && !(pessoa?.id || pessoa?.nome))
    throw invalid(
      "Informe o fornecedor: as parcelas são contas a pagar a ele. Se nada é devido, tire as parcelas.",
      "pessoa",
    );
  // Payables and state are stored in one update, before the first line moves. The later steps look
  // at FINALIZADA to know that they may go on.
  movements(context).update(id, {
    ...withPayables(context, movement),
    situacao: "FINALIZADA",
    dataHoraMovimento: new Date().toISOString(),
  });
}

function move(context: Context, movement: StockMovementJson, item: ItemJson): void {
  const { id = "", produtoId = "", variationProductId, quantidade = 0, valorUnitario, serial, batch } = item;
  const isEntry = movement.type !== "OUTPUT";
  // Check again: the product may have become a kit since.
  if (isEntry) refuseKit(context.records(ProdutoSchema).find(variationProductId || produtoId), "produtos");
  // The sign gives the direction: 5 units are 5 for an entry and -5 for an exit. The stored line
  // itself is always positive.
  const line = {
    lineId: id,
    produtoId,
    variationProductId,
    valorUnitario,
    serial,
    batch,
    quantidade: isEntry ? quantidade : -quantidade,
  };
  // The price of an entry is also the cost of the goods. On an exit it is passed on as the price
  // alone and says nothing about cost.
  const moved = moveStock(context, documentOf(movement), [
    { ...line, ...(isEntry && { custoUnitario: valorUnitario }) },
  ]);
  if (movement.contagemId) keepCounted(context, movement.contagemId, moved);
}

/** What was delivered or thrown away in the morning is typed in the evening, when a count has found or missed it already. */
function countBefore(
  context: Context,
  { type, produtos = [] }: StockMovementJson,
  countedBefore?: boolean,
): string | undefined {
  const { id: estoqueId } = stockLocation(context);
  for (const item of produtos) {
    const { produtoId, variationProductId, produtoNome, quantidade, batch } = item;
    // The movement as it would be written, only for comparing with counts; nothing is stored here.
    // For a variation the product is the variation itself and the parent stands beside it.
    const moved: MovimentoEstoqueJson = {
      ...{ estoqueId, quantidade, tipo: type === "OUTPUT" ? "SAIDA" : "ENTRADA", produtoId: productIdOf(item) },
      produtoPaiId: variationProductId ? produtoId : undefined,
      lotes: batch?.id ? [{ id: batch.id, quantidade }] : [],
    };
    const goods = `${quantityText(quantidade)} ${item.un || "un"} de ${produtoNome}`;
    const question = type === "OUTPUT" ? `já não achou estes ${goods}?` : `já contou estes ${goods}?`;
    // The first line for which a count is found decides for the whole document: its id is kept
    // there, and every line moved or taken back is then reported to that count.
    const countId = foundEarlier(context, [moved], question, countedBefore);
    if (countId) return countId;
  }
  return undefined;
}

/**
 * Reopens a document after a line was refused, and returns what had moved. Goods sold or paid meanwhile stay; they count for the next attempt,
 * and cannot be removed from the document.
 */
function reopen(context: Context, movement: StockMovementJson): void {
  // The moment of the movement goes, as nothing counts as moved any more.
  const { dataHoraMovimento: _, ...rest } = movement;
  try {
    takeBackTitles(context, { origem: ORIGIN, origemId: movement.id! }, "Finalização recusada", { remove: true });
  } catch (error) {
    // A refusal, as for a title that was paid meanwhile, must not stop the reopening. Any other
    // error goes on to the caller.
    if (!(error instanceof Refusal)) throw error;
  }
  // Storing PENDENTE is what makes the "end" steps that follow take back their lines instead of
  // keeping prices. The links to the payables are dropped by numbered.
  movements(context).update(movement.id!, { ...rest, parcelas: numbered(rest.parcelas), situacao: "PENDENTE" });
}

const lineOf = ({ id = "", produtoId = "", variationProductId, quantidade = 0 }: ItemJson): StockLine => ({
  ...{ lineId: id, produtoId, variationProductId, quantidade },
});

/** For so many days it is known that some of a material is taken out by hand. */
const DAYS_TAKEN = 14;

/** Refuses what a note, a production, the sale to the same person, or a colleague today has moved already. */
function demandOtherGoods(context: Context, movement: StockMovementJson, isSame?: boolean): void {
  // The answer has three values. False says that these are other goods and skips the check,
  // undefined leads to the question when something is found, and true confirms that they are the
  // same, so the document is refused for good.
  if (isSame === false) return;
  const { id = "", type, pessoa, produtos = [], userId } = movement;
  const isExit = type === "OUTPUT";
  const document = { origemId: id, pessoaId: pessoa?.id };
  // Exits are compared with negative quantities, as move books them.
  const lines = produtos.map(lineOf).map((line) => (isExit ? { ...line, quantidade: -line.quantidade } : line));
  const written = (one: string) => {
    // A document that is no longer found has no writer, and its day comes from an empty text.
    const { userId: writer, dataHoraMovimento = "" } = movements(context).find(one) ?? {};
    return { writer, day: dayOf(dataHoraMovimento) };
  };
  // Builds a test for other documents: written by somebody else than the given writer, on the
  // given day. Without arguments it looks for colleagues of this document's writer today.
  const byAnother =
    (writer = userId, day = today()) =>
    (other: string) =>
      written(other).writer !== writer && written(other).day === day;
  /** Two people who each take one home every day were asked on the first of them. */
  const isUsual = (one: string) => {
    // True for an earlier document if somebody else moved the same goods by hand on its day too.
    // If two colleagues each took one yesterday, the same pair today is their habit and no longer
    // a question.
    const { writer, day } = written(one);
    return day < today() && Boolean(movedBy(context, document, lines, ["MANUAL"], byAnother(writer, day)));
  };
  // May only be called when the document names a person with an id: two missing ids would be
  // equal, and any sale without a customer would match.
  const isToBuyer = (sale: string) => context.records(PedidoSchema).find(sale)?.pessoa?.id === pessoa?.id;
  /** Whoever has taken the goods back in from a customer knows that they are in stock. */
  const isReturnOfColleague = (id: string) => context.records(DevolucaoSchema).find(id)?.userId !== userId;
  const movedLast = (origem: readonly StockSource[], isMeant?: (id: string) => boolean, days?: number) =>
    movedFirst(context, document, lines, origem, "MANUAL", isMeant, days);
  /** Some of a material may leave for other things every few days, now and then as much as a production has used. */
  const isTakenOften = () =>
    movedBy(context, document, lines, ["MANUAL"]) ||
    lines.every((line) => {
      const value = startOf(addDays(today(), -DAYS_TAKEN));
      const taken = context.records(MovimentoEstoqueSchema).list({
        match: { produtoId: productIdOf(line), origem: "MANUAL", tipo: "SAIDA" },
        conditions: [{ fieldName: "createdAt", operator: "GTE", value }],
        limit: 0,
      });
      // Counts different days, not movements, and leaves out today. Taken once on Monday, twice on
      // Thursday and once today makes two days, which is enough; twice on Thursday alone makes
      // one, which is not. Every line of the document has to pass.
      const days = new Set(taken.filter(isStanding).map(({ createdAt = "" }) => dayOf(createdAt)));
      days.delete(today());
      return days.size > 1;
    });
  const usedUp = () => {
    // A production is looked for first, over DAYS_BY_HAND; only if one has used these goods is it
    // worth asking whether they are often taken by hand anyway.
    const last = movedLast(["PRODUCAO"], undefined, DAYS_BY_HAND);
    return last && !isTakenOften() ? last : undefined;
  };
  const byColleague = () => {
    const last = movedLast(["MANUAL"], byAnother());
    return last && !movedBy(context, document, lines, ["MANUAL"], isUsual) ? last : undefined;
  };
  // The first match wins and the later searches are not run. Exits are compared with notes, then
  // with sales to the same person or, if nobody is named, with productions. Entries are compared
  // with notes, purchases and productions, then with returns that somebody else took in. Movements
  // by a colleague come last for both.
  const found =
    movedLast(isExit ? ["NFE"] : ["NFE_ENTRADA", "COMPRA", "PRODUCAO"]) ??
    (isExit && pessoa?.id ? movedLast(["VENDA"], isToBuyer) : undefined) ??
    (isExit && !pessoa?.id ? usedUp() : undefined) ??
    (isExit ? undefined : movedLast(["DEVOLUCAO"], isReturnOfColleague, DAYS_BY_HAND)) ??
    byColleague();
  if (!found) return;
  const done = isExit ? "saíram do estoque" : "entraram";
  const what = nameOf(movement).toLowerCase();
  // Once the user has confirmed that the goods are the same, booking them would count them twice,
  // so he is told to delete the document. Before that he gets the question, and the code JA_MOVIDO
  // lets the caller ask it.
  if (isSame)
    throw invalid(`Estas mercadorias já ${done} ${found.name}. Exclua esta ${what}: o estoque está certo sem ela.`);
  throw new Refusal(409, "JA_MOVIDO", `Estas mercadorias já ${done} ${found.name}?`);
}

/**
 * One step of a booking, passed on as JSON text. Only "move" and "end" name a line.
 */
type Step = [what: "begin" | "move" | "check" | "end", lineId?: string];

/**
 * Books a large document in parts, so that others can go on selling, but completely or not at all. After the last line the prices are stored as
 * last purchase prices; if a line is refused, the others are undone.
 */
const bookDocument = inPieces(
  "stockDocument",
  "Entrada ou saída de estoque",
  (context, { movementId }: { movementId: string }) =>
    (step) => {
      const [what, lineId] = JSON.parse(step) as Step;
      // Read anew in each step, because the steps before may have changed the state, the links or
      // the lines.
      const movement = movements(context).get(movementId);
      if (what === "begin") return begin(context, movement);
      // The document was not locked or has been reopened: "move" and "check" do nothing, and each
      // "end" returns its own line. With lines A and B where B is refused, "check" misses the
      // movement of B and reopens, and "end" of A then brings A back.
      if (movement.situacao !== "FINALIZADA") return void (what === "end" && takeBack(context, movement, [lineId!]));
      const { produtos = [], type } = movement;
      // A refused line leaves no movement, so looking for one for every line tells whether all
      // went through.
      if (what === "check")
        return produtos.every(({ id = "" }) => movementOf(context, documentOf(movement), id))
          ? undefined
          : reopen(context, movement);
      const item = produtos.find(({ id }) => id === lineId)!;
      if (what === "move") return move(context, movement, item);
      if (type !== "OUTPUT") keepLastPrice(context, productIdOf(item), item.valorUnitario);
    },
);

/** Runs one booking at a time for each company, after finishing interrupted ones. */
const inTurn = <Result>(context: Context, work: () => Result | Promise<Result>): Promise<Result> =>
  oneByOne(context, "stockDocument", async () => {
    // Without this, a deletion or cancellation could meet a document of which only some lines have
    // moved, or a new booking could start beside an unfinished one.
    await earlierPieces(context, "stockDocument");
    return work();
  });

rule(StockMovementService.method.finaliza, async ({ movementId = "", countedBefore, shown, sameGoods }, context) =>
  inTurn(context, async () => {
    const movement = movements(context).get(movementId);
    const isOver = ({ situacao }: StockMovementJson) => situacao === "FINALIZADA";
    // A repeated request gets the finalised document back and books nothing again. demandOwnWork
    // is asked first, for the case that it was not this user who finalised it.
    if (isOver(movement)) {
      demandOwnWork(context, StockMovementSchema, movementId, isOver, "Esta movimentação já foi finalizada");
      return { stockMovement: movement };
    }
    // All questions and refusals come before the first step, while nothing has moved yet. shown
    // holds what the user had on his screen, compared by goods, prices, person and instalments.
    if (shown) demandSeen(movement, shown, contentsOf, { what: labelOf(movement) });
    demandOtherGoods(context, movement, sameGoods);
    const contagemId = countBefore(context, movement, countedBefore);
    // The steps read the document from the store, so the count has to be written there before the
    // booking starts.
    if (contagemId !== movement.contagemId)
      movements(context).update(movementId, { ...movement, contagemId }, { version: false });
    const lines = (movement.produtos ?? []).map(({ id }) => id!);
    // For lines A and B: begin, move A, move B, check, end A, end B. "check" must stand after the
    // last "move" and before the first "end", since it decides whether the ends keep prices or
    // take goods back.
    const steps: Step[] = [
      ["begin"],
      ...lines.map((id): Step => ["move", id]),
      ["check"],
      ...lines.map((id): Step => ["end", id]),
    ];
    const { refused } = await bookDocument(
      context,
      steps.map((step) => JSON.stringify(step)),
      { movementId },
    );
    const booked = movements(context).get(movementId);
    // A refused step does not throw by itself; the state shows whether the booking held. The first
    // refusal is reported, as later ones may only follow from it.
    if (booked.situacao !== "FINALIZADA") throw invalid(refused[0].message);
    return { stockMovement: booked };
  }),
);

/** How much of an item came with which notes. Entries from before name one note for all of it, or for all items. */
const notedOf = ({ notaId, produtos = [] }: StockMovementJson, item: ItemJson): NotedGoodsJson[] => {
  if (item.notas?.length) return item.notas;
  // The note of the entry speaks for all items only while no item names one itself. When a note
  // brings just some of the goods, the entry names it too, and the other items must not be taken
  // for noted.
  const isForAll = !produtos.some((one) => one.notaId || one.notas?.length);
  const noteId = item.notaId || (isForAll && notaId);
  return noteId ? [{ notaId: noteId, quantidade: item.quantidade }] : [];
};

/** The supplier's notes with which goods of the entry came too. */
const notesOf = (entry: StockMovementJson): string[] => [
  ...new Set((entry.produtos ?? []).flatMap((item) => notedOf(entry, item).map(({ notaId = "" }) => notaId))),
];

function cancel(context: Context, movement: StockMovementJson, motivo: string): StockMovementJson {
  // Cancelling twice changes nothing, and the first reason and moment are kept.
  if (movement.situacao === "CANCELADA") return movement;
  if (!motivo) throw invalid("Informe o motivo do cancelamento.", "motivo");
  const { id = "" } = movement;
  if (movement.situacao === "FINALIZADA") {
    // Only an accepted or authorised note stands in the way; notes in other states, or no longer
    // found, do not.
    const note = notesOf(movement)
      .map((noteId) => notes(context).find(noteId))
      .find((one) => one?.situacao === "ACEITA" || one?.situacao === "AUTORIZADA");
    if (note?.situacao === "ACEITA")
      throw invalid(`A nota ${note.numero} foi aceita com as mercadorias desta entrada. Desfaça antes o aceite dela.`);
    if (note) throw invalid(`A nota ${note.numero} foi emitida para as mercadorias deste documento. Cancele-a antes.`);
    // Titles go first, then goods, then prices. The caller's transaction spans all of it, so a
    // refusal in a later part also restores what the earlier ones took back.
    takeBackTitles(context, { origem: ORIGIN, origemId: id }, motivo);
    // Goods that a count had found already go back by way of that count; for all others
    // returnEntered gets the start of the sentence with which it can refuse.
    if (movement.contagemId) takeBack(context, movement);
    else returnEntered(context, documentOf(movement), `${labelOf(movement)} não pode ser cancelada`);
    if (movement.type !== "OUTPUT")
      recallLastPrices(
        context,
        (movement.produtos ?? []).map((item) => [productIdOf(item), item.valorUnitario]),
      );
  }
  return movements(context).update(id, {
    ...movement,
    situacao: "CANCELADA",
    motivoCancelamento: motivo,
    dataHoraCancelamento: new Date().toISOString(),
    cancelamentoUsuarioId: context.caller.user?.id,
    cancelamentoUsuarioNome: context.caller.user?.name,
  });
}

rule(StockMovementService.method.cancela, async ({ movementId = "", motivo = "" }, context) =>
  inTurn(context, () =>
    context.transaction(() => ({ stockMovement: cancel(context, movements(context).get(movementId), motivo.trim()) })),
  ),
);

// --- Supplier's notes for goods that were entered by hand before

/** Goods of an entry by hand that no note has brought yet. */
interface OpenGoods extends Came {
  item: ItemJson;
}

/** The entries that have brought just these goods, alone or one after the other, as those of a week for which there is one note. */
function bringing(
  context: Context,
  lines: readonly StockLine[],
  all: readonly StockMovementJson[],
): StockMovementJson[] {
  // Tries each run of entries that follow one another, from every starting entry. For a note of 30
  // and entries of 10, 20 and 25, the run from the first reaches 30 and both are found; the next
  // one makes 55 and ends it. The run from 20 breaks at 45, and 25 alone is too little.
  const wanted = amountsOf(lines);
  const goodsOf = (entry: StockMovementJson): StockLine[] =>
    (entry.produtos ?? []).flatMap((item) => {
      const came = { productId: productIdOf(item), quantity: item.quantidade ?? 0 };
      return asNoted(context, lines, came, documentOf(entry), item.id!)
        .filter(({ quantity }) => quantity > 0)
        .map(({ productId, quantity }) => ({ lineId: item.id!, produtoId: productId, quantidade: quantity }));
    });
  // An entry with a product that the note does not have cannot belong to it. It is left out
  // beforehand, so it does not interrupt a run either.
  const entries = all
    .map((entry) => ({ entry, goods: goodsOf(entry) }))
    .filter(({ goods }) => goods.every((line) => wanted.has(line.produtoId)));
  const found = new Set<StockMovementJson>();
  for (const first of entries.keys()) {
    const own: StockLine[] = [];
    for (const [place, { goods }] of entries.slice(first).entries()) {
      own.push(...goods);
      if ([...amountsOf(own)].some(([id, quantity]) => quantity > wanted.get(id)!)) break;
      // place counts from the start of the run, not of the list, hence first + place + 1 as the
      // end.
      if (isSameGoods(lines, own)) for (const { entry } of entries.slice(first, first + place + 1)) found.add(entry);
    }
  }
  return [...found];
}

/**
 * What the supplier has brought by hand-written entries. Those that name nobody, or somebody without his CPF or CNPJ, whom the note may call
 * otherwise, are meant if they have just the goods of the note.
 */
function suppliersEntries(context: Context, { pessoa = {} }: NfeJson, lines: readonly StockLine[]) {
  // Oldest first, because the search for runs in bringing depends on that order. Pending and
  // cancelled entries have no goods in the stock and are left out.
  const entries = movements(context).list({
    match: { situacao: "FINALIZADA", type: "INPUT" },
    conditions: [{ fieldName: "createdAt", fieldType: "DATE_TIME", operator: "GTE", value: whenExpected() }],
    orderBy: [{ fieldName: "createdAt" }],
    limit: 0,
  });
  const own = entries.filter((one) => isFrom(pessoa, one.pessoa));
  // An entry with the CPF or CNPJ of somebody else is surely not meant, and one that has a note
  // already is no longer open to guessing.
  const unknown = entries.filter(
    (one) => !own.includes(one) && !onlyCpfCnpj(one.pessoa?.cpfCnpj) && !notesOf(one).length,
  );
  // Grouped by person, so that a run never mixes the goods of two suppliers. Entries that name
  // nobody form one group of their own.
  const bySupplier = Map.groupBy(unknown, ({ pessoa: from }) => from?.id || from?.nome || "");
  return [...own, ...[...bySupplier.values()].flatMap((some) => bringing(context, lines, some))];
}

/** Their goods that no note has brought yet. */
const enteredBefore = (context: Context, note: NfeJson, lines: readonly StockLine[]) =>
  suppliersEntries(context, note, lines).map((entry) => ({
    entry,
    name: `nº ${entry.numero}`,
    createdAt: entry.createdAt,
    goods: (entry.produtos ?? []).flatMap((item): OpenGoods[] => {
      const noted = notedOf(entry, item).reduce((total, { quantidade = 0 }) => total + quantidade, 0);
      // Rounding removes what binary fractions leave behind: 0.3 less 0.1 is 0.19999999999999998
      // and becomes 0.2.
      const quantity = round(item.quantidade! - noted, 6);
      const came = { item, isRest: noted > 0, productId: productIdOf(item), quantity, batch: item.batch };
      return asNoted(context, lines, came, documentOf(entry), item.id!);
    }),
  }));

/** Lines of a manual entry, with the cost that their notes tell, or they themselves. */
const costsIn = (entry: StockMovementJson, items: readonly ItemJson[]) =>
  items.map(({ id = "", notas = [], valorUnitario }) => ({
    document: documentOf(entry),
    lineId: id,
    custoUnitario:
      costWith(notas.map(({ quantidade, custoUnitario }) => ({ quantity: quantidade, cost: custoUnitario }))) ??
      valorUnitario,
  }));

/** How a bill that was paid in part says that the note has brought the rest. */
const restOf = (noteId = ""): string => `nota-${noteId}-`;

followDeliveries({
  turn: "entries",
  entering(context, note, lines, isSame) {
    // If the user has said that these are other goods, no entry is looked at and all lines of the
    // note move as usual.
    const known = isSame === false ? [] : stillThere(context, note, enteredBefore(context, note, lines));
    const { meant: entries, names, areMany } = meantBy(context, lines, known);
    if (!entries.length) return { lines: [...lines], told: [] };
    const by = areMany ? "pelas entradas" : "pela entrada";
    if (!isSame) throw new Refusal(409, "MESMA_ENTREGA", `Estas mercadorias já entraram ${by} ${names}?`);
    const came = entries.flatMap(({ goods }) => goods);
    // Splits the note: there is what lies in the stock already and only gets its cost, rest is
    // what still has to be moved and is returned to the caller.
    const { there, rest } = divide(context, lines, came);
    const costs = costsOf(there);
    const noted = amountsOf(there);
    // The open goods take their share of the note one after the other, in the order of the
    // entries. An item that gets nothing is filtered out below and stays as it was.
    const taken = came.map(({ item, productId, quantity }) => {
      const quantidade = noted.take(productId, quantity);
      return { item, own: { notaId: note.id, quantidade, custoUnitario: costs.get(productId) } };
    });
    // The keys are the item objects themselves, so the lookups below must use the items of
    // entry.produtos and not copies of them.
    const shares = Map.groupBy(
      taken.filter(({ own }) => own.quantidade),
      ({ item }) => item,
    );
    const told = entries.map(({ entry }) => {
      const isOwedByNote = Boolean(note.duplicatas?.length && entry.parcelas?.length);
      const bills = titlesOf(context, ORIGIN, entry.id!);
      // One bill that is paid in part or merged into another is enough to keep all bills of the
      // entry; the others are then lowered instead of taken back.
      const isPaid = isOwedByNote && bills.some(({ totalPago, faturaId }) => totalPago || faturaId);
      const reason = `A nota ${note.numero} traz as contas`;
      // Both would be paid otherwise. What was paid already comes off the note's own when somebody pays them.
      if (isOwedByNote && !isPaid) takeBackTitles(context, { origem: ORIGIN, origemId: entry.id! }, reason);
      else if (isOwedByNote) {
        // Spreads the note's amount over the open bills, in cents. With 300 from the note and
        // bills of 100 and 250 open, the first is lowered by 100 and the second by 200, which
        // leaves 50. Merged bills are passed over.
        let brought = addCents(note.duplicatas!.map(({ valor }) => toCents(valor)));
        for (const { id = "", valorAberto, faturaId } of bills) {
          const amount = faturaId ? 0 : Math.min(brought, toCents(valorAberto));
          if (amount > 0) lowerPayable(context, id, { id: restOf(note.id) + newId(), amount, reason });
          brought -= amount;
        }
      }
      // Turns an older single note of the item into a list and adds the new shares, so that goods
      // of one item can come with several notes.
      const produtos = entry.produtos!.map((item) => {
        const notas = shares.get(item)?.map(({ own }) => own);
        return notas ? { ...item, notas: [...notedOf(entry, item), ...notas] } : item;
      });
      const changed = produtos.filter((_, index) => shares.get(entry.produtos![index]!));
      // Runs after the shares were added, because the cost is worked out from all notes of the
      // item, with its own price if they tell none.
      recostStock(context, costsIn(entry, changed));
      movements(context).update(entry.id!, { ...entry, produtos, notaId: entry.notaId || note.id }, { version: false });
      const paid = isPaid ? " As contas dela já foram pagas ou mescladas: confira antes de pagar as desta nota." : "";
      return `Mercadorias já no estoque pela entrada nº ${entry.numero}.${paid}`;
    });
    return { lines: rest, told };
  },
  left(context, { id }) {
    // A note may be named by the entry, by an item, or in the list of an item, depending on how
    // the entry was stored.
    const named = ["notaId", "produtos[*].notaId", "produtos[*].notas[*].notaId"];
    const entries = movements(context).list({
      orConditions: named.map((fieldName) => ({ fieldName, value: id })),
      limit: 0,
    });
    const isOfNote = ({ notaId }: NotedGoodsJson) => notaId === id;
    for (const entry of entries) {
      const produtos = entry.produtos!.map((item) => ({
        ...item,
        notaId: "",
        notas: notedOf(entry, item).filter((one) => !isOfNote(one)),
      }));
      // Chosen by the items as they were, since the new ones no longer name the note. Their cost
      // falls back to the notes that remain or to their own price.
      const changed = produtos.filter((_, index) => notedOf(entry, entry.produtos![index]!).some(isOfNote));
      recostStock(context, costsIn(entry, changed));
      // The entry's own note is blanked for this lookup; otherwise an entry without named items
      // would yield the very note that leaves.
      const [notaId = ""] = notesOf({ ...entry, notaId: "", produtos });
      // Lowerings made for this note are recognised by the start of their id, which entering has
      // built with restOf. Other payments of the same bill are not touched.
      for (const { id: billId = "", pagamentos = [] } of titlesOf(context, ORIGIN, entry.id!))
        for (const { id: lowered = "" } of pagamentos)
          if (lowered.startsWith(restOf(id))) raisePayable(context, billId, lowered, "Aceite desfeito");
      const next = { ...entry, produtos, notaId };
      // With no note left the entry has to bring its payables itself again, as entering may have
      // taken them back. While another note remains, they are not made anew.
      movements(context).update(entry.id!, notaId ? next : withPayables(context, next), { version: false });
    }
  },
});

/** The day on which the first stock of these goods was entered, after the note had been issued: what it brings may have lain there already. */
function openedSince(context: Context, { dataHoraEmissao = "" }: NfeJson, line: StockLine): string | undefined {
  if (line.quantidade <= 0 || !dataHoraEmissao) return undefined;
  // Only the oldest movement of the product can be its opening stock, so one is enough.
  const [first] = context.records(MovimentoEstoqueSchema).list({
    match: { produtoId: productIdOf(line) },
    orderBy: [{ fieldName: "createdAt" }],
    limit: 1,
  });
  const { origem, origemId = "", tipo, createdAt = "" } = first ?? {};
  // An opening stock is booked as an adjustment but has no adjustment document behind its id; an
  // entry made by a real adjustment does not count.
  const isOpening = origem === "AJUSTE" && tipo === "ENTRADA" && !context.records(AjusteEstoqueSchema).find(origemId);
  // The day has to be later than that of issue. With a note issued on Monday, stock opened on
  // Wednesday may include its goods; stock opened on Monday itself is not asked about.
  return isOpening && dayOf(createdAt) > dayOf(dataHoraEmissao) ? dayText(dayOf(createdAt)) : undefined;
}

followDeliveries({
  turn: "opening",
  entering(context, note, lines, isSame) {
    // Keyed by the line objects, so that two lines of one product keep their own answers.
    const days = new Map(lines.map((line) => [line, isSame === false ? undefined : openedSince(context, note, line)]));
    const found = [...new Set([...days.values()].filter((day) => day !== undefined))];
    if (!found.length) return { lines: [...lines], told: [] };
    const names = `estoque inicial de ${new Intl.ListFormat("pt-BR").format(found)}`;
    if (!isSame) throw new Refusal(409, "MESMA_ENTREGA", `Estas mercadorias já estavam no ${names}?`);
    // Lines that were in the opening stock stay in the list with a quantity of 0 instead of being
    // removed; the others move in full.
    return {
      lines: lines.map((line) => (days.get(line) ? { ...line, quantidade: 0 } : line)),
      told: [`Mercadorias já no ${names}. Confira as contas a pagar desta nota: também podem ter sido pagas antes.`],
    };
  },
  // Entering stores nothing for opening stock, so there is nothing to undo when the note leaves.
  left: () => {},
});
