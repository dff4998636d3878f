/** Corrects movements on a wrong product or location, by moving the goods to the right one. */
import { CorrecaoMovimentoSchema, type AlteracaoJson } from "#schema/correcaomovimento/correcao_movimento_pb.js";
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type BatchInfoJson, type SerialInfoJson } from "#schema/produto/produto_pb.js";
import { round } from "../../../../src/core/money/money.ts";
import { isStanding } from "../../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { pick } from "../../../core/pick.ts";
import { CORRECTION, moveStock, tellTakenBack, type StockDocument, type StockLine } from "./moveStock.ts";

interface CorrectedMovement {
  /** Id of the movement. */
  id: string;
  /** Quantity to correct; missing: all that was not corrected before. */
  quantidade?: number;
}

interface GoodsPlace {
  produtoId: string;
  /** New location; missing: that of each movement. */
  estoqueId?: string;
}

/** Quantity of a movement that was not corrected yet. */
export const correctable = ({
  quantidade = 0,
  quantidadeCorrigida = 0,
  estornadoPorId,
  estornoDeId,
}: MovimentoEstoqueJson): number => (estornadoPorId || estornoDeId ? 0 : round(quantidade - quantidadeCorrigida, 6));

const isTracked = (context: Context, id: string): boolean => {
  const { hasBatchControl, hasSerialControl } = context.records(ProdutoSchema).find(id) ?? {};
  return Boolean(hasBatchControl || hasSerialControl);
};

/** Refuses another product for goods with batches or serial numbers, which belong to theirs. */
export function demandSameKind(context: Context, from: string, to: string): void {
  if (from !== to && [from, to].some((id) => isTracked(context, id))) {
    throw invalid(
      "Produtos com controle de lote ou de série só podem mudar de local, não de produto.",
      "correcaoMovimento.produtoDestinoId",
    );
  }
}

/** A movement in the list of a correction, with the quantity that can be corrected. */
export function changeOf(movement: MovimentoEstoqueJson): AlteracaoJson {
  const quantidade = correctable(movement);
  return {
    ...pick(movement, [
      "id",
      "createdAt",
      "referencia",
      "tipo",
      "origem",
      "origemId",
      "origemNumero",
      "pessoaId",
      "pessoaNome",
    ]),
    quantidade,
    quantidadeMovimento: quantidade,
  };
}

interface Share {
  key: string;
  quantidade: number;
  batch?: BatchInfoJson;
  serial?: SerialInfoJson;
}

/** Splits a movement by batches. Movements with serial numbers can only be corrected as a whole. */
function sharesOf(
  { id = "", lotes = [], serial, produtoNome, tipo, origem }: MovimentoEstoqueJson,
  quantity: number,
  isWhole: boolean,
): Share[] {
  if (serial?.ids?.length) {
    if (!isWhole) throw invalid(`${produtoNome} tem número de série: corrija o movimento inteiro.`, "alteracoes");
    // Sold units are with their customer, whatever the location.
    return [{ key: id, quantidade: quantity, serial: tipo === "SAIDA" && origem !== CORRECTION ? undefined : serial }];
  }
  let open = quantity;
  const shares = lotes.flatMap(({ id: batchId, batchNumber, quantidade = 0 }): Share[] => {
    const part = Math.min(open, quantidade);
    open = round(open - part, 6);
    return part > 0 ? [{ key: `${id}/${batchId}`, quantidade: part, batch: { id: batchId, batchNumber } }] : [];
  });
  return open > 0 ? [...shares, { key: id, quantidade: open }] : shares;
}

/** Who has counted since the movement has found the mistake, here and where it belongs: it is no difference any more. */
function tellCounts(context: Context, movement: MovimentoEstoqueJson, quantidade: number, to: GoodsPlace): void {
  // Units are compared one by one, and a batch has its own quantity.
  if (movement.serial?.ids?.length || movement.lotes?.length) return;
  const wrong = { ...movement, origem: "MANUAL" as const, quantidade };
  const right = {
    ...wrong,
    tipo: movement.tipo === "SAIDA" ? "ENTRADA" : "SAIDA",
    produtoId: to.produtoId,
    produtoPaiId: context.records(ProdutoSchema).find(to.produtoId)?.variation?.parentId,
    estoqueId: to.estoqueId || movement.estoqueId,
  };
  tellTakenBack(context, [wrong, right]);
}

/**
 * Corrects movements to another product or location. `document` is the correction; a further call for it moves nothing twice. If a corrected
 * movement is undone later, such as by cancelling a sale, its correction is undone too.
 */
export function correctMovements(
  context: Context,
  document: Omit<StockDocument, "origem">,
  changes: readonly CorrectedMovement[],
  to: GoodsPlace,
): void {
  const movements = context.records(MovimentoEstoqueSchema);
  context.transaction(() => {
    for (const { id, quantidade } of changes) {
      const movement = movements.get(id);
      const { correcaoIds = [], quantidadeCorrigida = 0, produtoId = "", estoqueId = "", tipo } = movement;
      const left = correctable(movement);
      const quantity = round(Math.min(quantidade ?? left, left), 6);
      if (correcaoIds.includes(document.origemId) || quantity <= 0) continue;
      demandSameKind(context, produtoId, to.produtoId);
      tellCounts(context, movement, quantity, to);
      const sign = tipo === "SAIDA" ? -1 : 1;
      // Another product takes over the cost; in another location the goods keep it.
      const common = {
        corrigeId: id,
        ...(sign > 0 && produtoId !== to.produtoId && { custoUnitario: movement.custoUnitario }),
      };
      const lines = sharesOf(movement, quantity, quantity === movement.quantidade).flatMap(
        ({ key, quantidade: part, ...tracked }): StockLine[] => [
          // Pass the product as a variation: the goods may have moved before it got variations.
          {
            ...common,
            ...tracked,
            lineId: `${key} de`,
            produtoId: "",
            variationProductId: produtoId,
            estoqueId,
            quantidade: -sign * part,
          },
          {
            ...common,
            ...tracked,
            lineId: `${key} para`,
            produtoId: to.produtoId,
            estoqueId: to.estoqueId || estoqueId,
            quantidade: sign * part,
          },
        ],
      );
      moveStock(
        context,
        { ...document, origem: CORRECTION, pessoaId: movement.pessoaId, pessoaNome: movement.pessoaNome },
        lines,
      );
      movements.update(
        id,
        {
          ...movement,
          correcaoIds: [...correcaoIds, document.origemId],
          quantidadeCorrigida: round(quantidadeCorrigida + quantity, 6),
        },
        { version: false },
      );
    }
  });
}

/**
 * Corrects all movements of a document from one product to another, and adds an entry to the register of corrections. A further call changes
 * nothing. False if the document did not move the product.
 */
export function correctDocument(
  context: Context,
  { origem, origemId, motivo }: Pick<StockDocument, "origem" | "origemId" | "motivo">,
  produtoOrigemId: string,
  produtoDestinoId: string,
): boolean {
  const products = context.records(ProdutoSchema);
  const [from, to] = [products.get(produtoOrigemId), products.get(produtoDestinoId)];
  const moved = context
    .records(MovimentoEstoqueSchema)
    .list({ match: { origemId, origem, produtoId: produtoOrigemId } })
    .filter(isStanding);
  const { user } = context.caller;
  const balance = (produtoId: string, estoqueId: string) =>
    products.get(produtoId).estoques?.[estoqueId]?.quantidade ?? 0;
  context.transaction(() => {
    for (const [estoqueId, movements] of Map.groupBy(
      moved.filter((movement) => correctable(movement)),
      (movement) => movement.estoqueId!,
    )) {
      const id = newId();
      const before = [balance(produtoOrigemId, estoqueId), balance(produtoDestinoId, estoqueId)];
      const alteracoes = movements.map(changeOf);
      correctMovements(
        context,
        { origemId: id, referencia: "Correção de movimento", motivo },
        movements.map((movement) => ({ id: movement.id! })),
        { produtoId: produtoDestinoId, estoqueId },
      );
      const kinds = [...new Set(movements.map(({ tipo }) => tipo))].map((nome) => ({ nome }));
      context.records(CorrecaoMovimentoSchema).create(
        {
          motivo,
          alteracoes,
          tipoMovimento: kinds,
          situacao: "SITUACAO_EFETIVADA",
          estoqueOrigemId: estoqueId,
          estoqueDestinoId: estoqueId,
          produtoOrigemId,
          produtoOrigemNome: from.nome,
          produtoOrigemQuantidadeInicial: before[0],
          produtoOrigemQuantidadeFinal: balance(produtoOrigemId, estoqueId),
          produtoDestinoId,
          produtoDestinoNome: to.nome,
          produtoDestinoQuantidadeInicial: before[1],
          produtoDestinoQuantidadeFinal: balance(produtoDestinoId, estoqueId),
          usuarioId: user?.id,
          usuarioNome: user?.name,
          usuarioEfetivarId: user?.id,
          usuarioEfetivarNome: user?.name,
        },
        id,
      );
    }
  });
  return moved.length > 0;
}
