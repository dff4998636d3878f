/** Stock movements of notes, except for goods that their order has moved. */
import { BatchSchema } from "#schema/batch/batch_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { round } from "../../../../src/core/money/money.ts";
import { isChargedApart } from "../../../../src/modules/nfe/shared/codes.ts";
import { noteKind } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { stockQuantity, unitCost } from "../../../../src/modules/nfe/shared/unitCost.ts";
import { unitsIn } from "../../../../src/modules/nfe/shared/units.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import { hasVariations } from "../../../../src/modules/products/shared/variations.ts";
import { buysGoods } from "../../../../src/modules/tax/shared/cfops.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { inParts } from "../../stock/shared/kits.ts";
import {
  forgetUndone,
  moveStock as move,
  movementOf,
  reverseStock,
  type StockDocument,
  type StockLine,
} from "../../stock/shared/moveStock.ts";
import { countAvailable } from "../../stock/shared/serials.ts";
import { labelOf } from "./notes.ts";
import { returnedBy } from "./returns.ts";
import { unitFault, unitsOf } from "../units.ts";

export const documentOf = (note: NfeJson): StockDocument => ({
  origem: noteKind(note.tipo).isIncoming ? "NFE_ENTRADA" : "NFE",
  origemId: note.id!,
  origemNumero: String(note.numero ?? ""),
  referencia: note.chave || labelOf(note),
  pessoaId: note.pessoa?.id,
  pessoaNome: note.pessoa?.nome,
});

/** Whether the note moves no goods: a correction of values, or a replacement of consumer notes. */
const isOnPaperOnly = ({
  tipo,
  finalidadeEmissao = "nor",
  tipoNotaDebito,
  reimpressao,
  estoquePeloPedido,
}: NfeJson): boolean =>
  Boolean(reimpressao || estoquePeloPedido) ||
  !noteKind(tipo).movesGoods ||
  !(["nor", "dev"].includes(finalidadeEmissao) || tipoNotaDebito === "07");

/** Splits a stock entry by the item's batches; the rest moves without one. */
function byLot(context: Context, { produtos = [] }: NfeJson, line: StockLine): StockLine[] {
  const item = produtos.find(({ id }) => id === line.lineId);
  const lots = (item?.rastro ?? []).filter(({ lote, quantidade }) => lote?.trim() && quantidade);
  if (!lots.length || !context.records(ProdutoSchema).find(productIdOf(line))?.hasBatchControl) return [line];
  const sign = Math.sign(line.quantidade);
  let open = Math.abs(line.quantidade);
  const lines = lots.map(({ lote = "", quantidade = 0, fabricacao, validade }, index): StockLine => {
    const quantity = Math.min(open, round(quantidade * (Number(item!.conversaoFator) || 1), 6));
    open = round(open - quantity, 6);
    const [manufacturingDate, expirationDate] = [fabricacao, validade].map((day) => day && startOf(dayOf(day)));
    return {
      ...line,
      lineId: `${line.lineId}/${index + 1}`,
      quantidade: sign * quantity,
      batch: { batchNumber: lote.trim(), manufacturingDate, expirationDate },
    };
  });
  return [...lines, { ...line, quantidade: sign * open }];
}

/** Whether nobody has said which of several batches goes back to the supplier, such as the one that he recalls. */
const lacksBatch = (context: Context, { finalidadeEmissao, tipoOperacao }: NfeJson, item: NfeProdutoJson): boolean =>
  finalidadeEmissao === "dev" &&
  tipoOperacao !== "e" &&
  !item.rastro?.length &&
  Boolean(context.records(ProdutoSchema).find(productIdOf(item))?.hasBatchControl) &&
  context.records(BatchSchema).count({
    match: { productId: productIdOf(item) },
    conditions: [{ fieldName: "quantity", operator: "GT", value: "0" }],
  }) > 1;

/** Whether nobody has said which of the units goes back to the supplier: it would stay for sale, and he would not know which one it is. */
const lacksUnits = (context: Context, { finalidadeEmissao, tipoOperacao }: NfeJson, item: NfeProdutoJson): boolean =>
  finalidadeEmissao === "dev" &&
  tipoOperacao !== "e" &&
  !unitsIn(item.obs).length &&
  Boolean(context.records(ProdutoSchema).find(productIdOf(item))?.hasSerialControl) &&
  countAvailable(context, productIdOf(item)) >= stockQuantity(item);

/** Why the goods could not leave stock. Checked before the note is sent, since an authorised one cannot be stopped. */
export function stockFaults(context: Context, note: NfeJson): string[] {
  if (isOnPaperOnly(note)) return [];
  return (note.produtos ?? []).flatMap((item, index) => {
    const { produtoId, variationProductId, skipStockDecrease, produtoNomeNfe } = item;
    if (!produtoId || skipStockDecrease || isChargedApart(item)) return [];
    const product = variationProductId ? undefined : context.records(ProdutoSchema).find(produtoId);
    const fault = note.tipoOperacao === "e" ? "" : unitFault(context, item, stockQuantity(item));
    return [
      ...(lacksBatch(context, note, item)
        ? [`Item ${index + 1} (${produtoNomeNfe}): abra o item e diga, em Lotes, qual deles volta ao fornecedor.`]
        : []),
      ...(lacksUnits(context, note, item)
        ? [
            `Item ${index + 1} (${produtoNomeNfe}): escolha em "Números de série", ao lado dele, o que volta ao fornecedor.`,
          ]
        : []),
      ...(product && hasVariations(product)
        ? [`Item ${index + 1} (${produtoNomeNfe}): escolha a variação do produto.`]
        : []),
      ...(fault
        ? [`Item ${index + 1} (${produtoNomeNfe}): ${fault}. Corrija as informações do item, ou inclua-o de novo.`]
        : []),
    ];
  });
}

/** Movements that were made already stay unchanged. */
const unitsWith = (context: Context, note: NfeJson, item: NfeProdutoJson, quantity: number) =>
  movementOf(context, documentOf(note), item.id ?? "")?.serial ?? unitsOf(context, item, quantity);

export function postLines(
  context: Context,
  note: NfeJson,
  lines: readonly StockLine[],
  createdAt?: string,
): MovimentoEstoqueJson[] {
  const document = { ...documentOf(note), createdAt };
  return move(
    context,
    document,
    lines.flatMap((line) => inParts(context, document, line)),
  );
}

/**
 * For a return: the original movement, if it was corrected since, so that the same goods move back. What was in batches comes back into them: a tin
 * without one would never expire.
 */
function returnedLine(
  sources: readonly NfeJson[],
  context: Context,
  { referenciaId: lineId = "" }: NfeProdutoJson,
  isEntering: boolean,
) {
  const source = lineId ? sources.find(({ produtos }) => produtos?.some(({ id }) => id === lineId)) : undefined;
  const { origem, origemId } = source ? documentOf(source) : {};
  if (!origem || !origemId) return undefined;
  const { correcaoIds, lotes } = movementOf(context, { origem, origemId }, lineId) ?? {};
  if (!correcaoIds?.length && !(isEntering && lotes?.length)) return undefined;
  return { origem, origemId, lineId };
}

/** Whether the company buys the goods by a note of its own, as from rural producers and from abroad. */
const isPurchase = ({ tipoOperacao, finalidadeEmissao = "nor" }: NfeJson, cfop?: string): boolean =>
  tipoOperacao === "e" && finalidadeEmissao === "nor" && buysGoods(cfop);

export function moveStock(context: Context, note: NfeJson): void {
  if (isOnPaperOnly(note)) return;
  const sign = note.tipoOperacao === "e" ? 1 : -1;
  const sources = returnedBy(context, note);
  const lines = (note.produtos ?? []).flatMap((item): StockLine[] => {
    if (!item.produtoId || item.skipStockDecrease || isChargedApart(item)) return [];
    const quantidade = sign * stockQuantity(item);
    const { produtoId, variationProductId, valorUnitario, cfop } = item;
    return [
      {
        lineId: item.id!,
        produtoId,
        variationProductId: variationProductId || undefined,
        quantidade,
        valorUnitario: Number(valorUnitario ?? 0),
        ...(isPurchase(note, cfop) && { custoUnitario: unitCost(item) }),
        serial: unitsWith(context, note, item, quantidade),
        returnOf: returnedLine(sources, context, item, sign > 0),
      },
    ];
  });
  const entering = lines.flatMap((line) => byLot(context, note, line));
  const isBought = entering.length > 0 && entering.every(({ custoUnitario }) => custoUnitario !== undefined);
  postLines(context, note, isBought ? notCameBefore(context, note, entering) : entering);
}

/** Average cost of each product in these lines: a note may have bags of different sizes and prices. */
export function costsOf(lines: readonly StockLine[]): Map<string, number> {
  const byProduct = Map.groupBy(
    lines.filter(({ quantidade }) => quantidade > 0),
    productIdOf,
  );
  const total = (own: readonly StockLine[], valueOf: (line: StockLine) => number) =>
    own.reduce((sum, line) => sum + valueOf(line), 0);
  return new Map(
    [...byProduct].map(([id, own]) => [
      id,
      round(
        total(own, ({ quantidade, custoUnitario = 0 }) => quantidade * custoUnitario) /
          total(own, ({ quantidade }) => quantidade),
        6,
      ),
    ]),
  );
}

/** Who knows more of a delivery is asked first: what its receipts cover is no matter for entries by hand, nor theirs for counts. */
const turns = ["receipts", "entries", "made", "counts", "opening"] as const;

/** Lets other areas handle goods that arrived before their note was accepted, such as by the receipt of an order. */
interface DeliveryFollower {
  turn: (typeof turns)[number];
  /** The note's stock entries without goods that came in before, and messages about these. `isSame` is the user's answer to its question. */
  entering: (
    context: Context,
    note: NfeJson,
    lines: readonly StockLine[],
    isSame?: boolean,
  ) => { lines: StockLine[]; told: string[] };
  /** What of them has entered stock then. */
  entered?: (context: Context, note: NfeJson, moved: readonly MovimentoEstoqueJson[]) => void;
  /** The note's goods were taken back out of stock. */
  left: (context: Context, note: NfeJson, back: readonly MovimentoEstoqueJson[]) => void;
}
const followers: DeliveryFollower[] = [];
export function followDeliveries(follower: DeliveryFollower): void {
  followers.push(follower);
  followers.sort((a, b) => turns.indexOf(a.turn) - turns.indexOf(b.turn));
}

/**
 * What a purchase by the company's own note, such as from private people, brings into stock: nothing, if just these goods were entered before. It
 * owes nothing by itself, so the bills of what was entered stay.
 */
function notCameBefore(context: Context, note: NfeJson, lines: StockLine[]): StockLine[] {
  const isOpen = ({ quantidade }: StockLine) => quantidade > 0;
  const others = new Error("Other goods");
  try {
    return context.transaction(() => {
      let left = lines;
      for (const { turn, entering } of followers)
        if (turn === "receipts" || turn === "entries")
          left = entering(context, { ...note, duplicatas: [] }, left, true).lines;
      if (left.some(isOpen)) throw others;
      return left;
    });
  } catch (error) {
    if (error !== others) throw error;
    return lines;
  }
}

/** Reverses the stock movements of the note itself. */
export function returnStock(context: Context, note: NfeJson): void {
  const back = reverseStock(context, documentOf(note));
  if (noteKind(note.tipo).isIncoming || note.tipoOperacao === "e")
    for (const { left } of followers) left(context, note, back);
}

/** The moment of an acceptance that was entered for an earlier day: goods and debts count from then on. */
export const enteredBefore = ({ entradaDataHoraAceiteRejeicao: moment = "" }: NfeJson): string | undefined =>
  moment && dayOf(moment) < today() ? moment : undefined;

/** Units that came without the serial numbers under which they are sold: a sale asks only for those that it finds. */
function unnumbered(context: Context, lines: readonly StockLine[]): string[] {
  const products = context.records(ProdutoSchema);
  return lines.flatMap((line) => {
    const product = products.find(productIdOf(line));
    if (!product?.hasSerialControl || line.serial || line.quantidade <= 0) return [];
    return `${product.nome}: ${quantityText(line.quantidade)} ${product.un} sem número de série. Informe cada um no produto, em "Estoque", antes de vender.`;
  });
}

/**
 * Adds the goods of an accepted note to stock. Answers messages for the user, such as on goods that came in before. `said`: his answers to
 * the questions so far, in their order.
 */
export function receiveStock(context: Context, note: NfeJson, lines: StockLine[], said = ""): string[] {
  const told: string[] = [];
  const answers = said.split(" ").filter(Boolean);
  const items = new Map(note.produtos?.map((item) => [item.id, item]));
  const known = lines.map((line) => ({
    ...line,
    serial: unitsWith(context, note, items.get(line.lineId) ?? {}, line.quantidade),
  }));
  let entering = known.flatMap((line) => byLot(context, note, line));
  for (const follower of followers) {
    const enter = (isSame?: boolean) => follower.entering(context, note, entering, isSame);
    let rest: ReturnType<typeof enter>;
    try {
      rest = enter();
    } catch (failure) {
      const answer = failure instanceof Refusal && failure.code === "MESMA_ENTREGA" ? answers.shift() : undefined;
      if (!answer) throw failure;
      rest = enter(answer === "SIM");
    }
    entering = rest.lines;
    told.push(...rest.told);
  }
  forgetUndone(context, documentOf(note));
  const moved = postLines(context, note, entering, enteredBefore(note));
  for (const { entered } of followers) entered?.(context, note, moved);
  return [...told, ...unnumbered(context, entering)];
}
