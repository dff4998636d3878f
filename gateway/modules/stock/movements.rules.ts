/** Entries and exits by hand: lines enter one by one, and finalising moves the goods and makes the payables, once. */
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { StockMovementSchema, StockMovementService, type ItemJson, type ParcelaJson, type StockMovementJson } from "#schema/stockmovement/stock_movement_pb.js";
import { fromCents, lineTotal } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { GOODS } from "../cash/shared/standardChart.ts";
import { accountCalled, placesOf } from "../cash/shared/usualPlaces.ts";
import { keepLastPrice } from "../products/shared/change.ts";
import { makeTitles, takeBackTitles } from "../titles/shared/titles.ts";
import { moveStock, reverseStock, type StockDocument } from "./shared/moveStock.ts";

const movements = (context: Context) => context.records(StockMovementSchema);
const nameOf = ({ type }: StockMovementJson) => (type === "OUTPUT" ? "Saída" : "Entrada");
const labelOf = (movement: StockMovementJson) => `${nameOf(movement)} nº ${movement.numero}`;
/** Of its titles. */
const ORIGIN = "ENTRADA";

const documentOf = (movement: StockMovementJson): StockDocument => ({
  origem: "MANUAL",
  origemId: movement.id!,
  origemNumero: String(movement.numero ?? ""),
  referencia: labelOf(movement),
  motivo: movement.motivo,
  pessoaId: movement.pessoa?.id,
  pessoaNome: movement.pessoa?.nome,
});

function demandPending(movement: StockMovementJson): void {
  if (movement.situacao === "FINALIZADA") throw new Refusal(409, "FINALIZADA", `${labelOf(movement)} está finalizada e não muda mais. Cancele-a se algo estiver errado.`);
  if (movement.situacao === "CANCELADA") throw new Refusal(409, "CANCELADA", `${labelOf(movement)} foi cancelada.`);
}

const withTotals = (movement: StockMovementJson): StockMovementJson => {
  const produtos = (movement.produtos ?? []).map((item) => ({ ...item, total: fromCents(lineTotal(item.valorUnitario, item.quantidade)) }));
  const cents = produtos.reduce((sum, item) => sum + lineTotal(item.valorUnitario, item.quantidade), 0);
  return { ...movement, produtos, total: fromCents(cents) };
};

/** "1/3"; only finalising says which payable an instalment has. */
const numbered = (parcelas: readonly ParcelaJson[] = []): ParcelaJson[] =>
  parcelas.map(({ contaPagarId: _1, ...parcela }, index) => ({ ...parcela, numero: `${index + 1}/${parcelas.length}` }));

function changeItems(context: Context, id: string, change: (items: ItemJson[], movement: StockMovementJson) => ItemJson[]): { stockMovement: StockMovementJson } {
  return context.transaction(() => {
    const movement = movements(context).get(id);
    demandPending(movement);
    const produtos = change([...(movement.produtos ?? [])], movement);
    return { stockMovement: movements(context).update(id, withTotals({ ...movement, produtos }), { version: false }) };
  });
}

/** A line as it is stored: what the register knows is looked up here. */
function itemOf(context: Context, item: ItemJson): ItemJson {
  const product = context.records(ProdutoSchema).find(item.variationProductId || item.produtoId || "");
  if (!product) throw notFound("O produto não está mais no cadastro.");
  if (!(Number(item.quantidade) > 0)) throw invalid("A quantidade deve ser maior que zero.", "item.quantidade");
  return { ...item, id: item.id || newId(), produtoNome: item.produtoNome || product.nome, un: item.un || product.un, codigo: product.codigoProduto };
}

rule(StockMovementService.method.list, ({ types = [], situacao, createdAtGte, createdAtLte, ...request }, _context, generic) => {
  const conditions = [
    ...(request.filter?.conditions ?? []),
    ...(types.length ? [{ fieldName: "type", operator: "IN" as const, value: types.join(",") }] : []),
    ...(situacao && situacao !== "NAO_ESPECIFICADA" ? [{ fieldName: "situacao", value: situacao }] : []),
    ...(createdAtGte ? [{ fieldName: "createdAt", operator: "GTE" as const, value: createdAtGte }] : []),
    ...(createdAtLte ? [{ fieldName: "createdAt", operator: "LTE" as const, value: createdAtLte }] : []),
  ];
  const orderBy = request.filter?.orderBy?.length ? request.filter.orderBy : [{ fieldName: "createdAt", direction: "DESC" as const }];
  return generic({ ...request, filter: { ...request.filter, conditions, orderBy } });
});

rule(StockMovementService.method.create, ({ stockMovement = {} }, context) => {
  const { type, pessoa, motivo, obs, planoContaId, planoContaNome, batchId, parcelas, produtos = [] } = stockMovement;
  return context.transaction(() => {
    const { user } = context.caller;
    const record: StockMovementJson = {
      type, pessoa, motivo, obs, planoContaId, planoContaNome, batchId,
      parcelas: numbered(parcelas),
      // A copy of another document brings its lines; serial numbers and batches stay with that one.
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
    const sent = { ...stockMovement, type: stored.type, parcelas: numbered(stockMovement.parcelas) };
    const next = { ...changed(StockMovementSchema, stored, sent, updateMask), id: stored.id };
    const isSame = ["pessoa", "motivo", "obs", "planoContaId", "planoContaNome", "batchId"].every(
      (member) => JSON.stringify(next[member as keyof StockMovementJson] ?? "") === JSON.stringify(stored[member as keyof StockMovementJson] ?? ""),
    ) && JSON.stringify(numbered(next.parcelas)) === JSON.stringify(numbered(stored.parcelas));
    // Who saves again because the answer of finalising got lost changes nothing.
    if (isSame) return { stockMovement: stored };
    demandPending(stored);
    return { stockMovement: movements(context).update(stored.id!, next) };
  }),
);

rule(StockMovementService.method.delete, (request, context, generic) => {
  const movement = movements(context).get(request.id ?? "");
  if (movement.situacao === "FINALIZADA") throw invalid(`${labelOf(movement)} está finalizada. Cancele em vez de excluir.`);
  return generic({ id: movement.id });
});

rule(StockMovementService.method.addProduto, ({ movementId = "", item = {} }, context) =>
  changeItems(context, movementId, (items) => {
    const entered = itemOf(context, item);
    const known = items.findIndex(({ id }) => id === entered.id);
    // The second try after a lost answer may already say something else.
    return known < 0 ? [...items, entered] : items.with(known, entered);
  }),
);

rule(StockMovementService.method.updateProduto, ({ movementId = "", itemId = "", item = {} }, context) =>
  changeItems(context, movementId, (items) => {
    const place = items.findIndex(({ id }) => id === itemId);
    if (place < 0) throw notFound("Este item não está mais no documento.");
    const { quantidade, valorUnitario, obs, serial, batch } = item;
    const stored = items[place];
    return items.with(place, itemOf(context, { ...stored, quantidade, valorUnitario, obs, serial: serial ?? stored.serial, batch: batch ?? stored.batch }));
  }),
);

rule(StockMovementService.method.deleteProduto, ({ movementId = "", itemId = "" }, context) =>
  changeItems(context, movementId, (items) => items.filter(({ id }) => id !== itemId)),
);

rule(StockMovementService.method.finaliza, ({ movementId = "" }, context) =>
  context.transaction(() => {
    const movement = movements(context).get(movementId);
    if (movement.situacao === "FINALIZADA") return { stockMovement: movement };
    demandPending(movement);
    const { produtos = [], parcelas = [], pessoa, type } = movement;
    if (!produtos.length) throw invalid(`${labelOf(movement)} não tem produtos.`, "produtos");
    const isEntry = type !== "OUTPUT";
    if (isEntry && parcelas.length && !(pessoa?.id || pessoa?.nome)) throw invalid("Informe o fornecedor: as parcelas são contas a pagar a ele. Se nada é devido, tire as parcelas.", "pessoa");
    moveStock(
      context,
      documentOf(movement),
      produtos.map(({ id = "", produtoId = "", variationProductId, quantidade = 0, valorUnitario, serial, batch }) => ({
        lineId: id, produtoId, variationProductId, valorUnitario, serial, batch,
        quantidade: isEntry ? quantidade : -quantidade,
        ...(isEntry && { custoUnitario: valorUnitario }),
      })),
    );
    if (isEntry) for (const { produtoId = "", variationProductId, valorUnitario } of produtos) keepLastPrice(context, variationProductId || produtoId, valorUnitario);
    const titles = makeTitles(
      context,
      { tipo: "pag", origem: ORIGIN, origemId: movementId },
      (isEntry ? parcelas : []).map(({ numero, vencimento, valor }, index) => ({
        key: String(index + 1),
        descricao: `${labelOf(movement)}${pessoa?.nome ? ` de ${pessoa.nome}` : ""}`,
        parcela: numero, parcelas: parcelas.length, vencimento, valor,
        pessoaId: pessoa?.id, pessoaNome: pessoa?.nome, pessoaCpfCnpj: pessoa?.cpfCnpj,
        ...placesOf(movement, accountCalled(context, GOODS)),
      })),
    );
    return {
      stockMovement: movements(context).update(movementId, {
        ...movement,
        situacao: "FINALIZADA",
        dataHoraMovimento: new Date().toISOString(),
        parcelas: parcelas.map((parcela, index) => ({ ...parcela, contaPagarId: titles[index]?.id })),
      }),
    };
  }),
);

/** What has come in and left again cannot be taken back. */
function returnGoods(context: Context, movement: StockMovementJson): void {
  for (const { tipo, saldo = 0, produtoNome, estoqueNome, un, quantidade = 0 } of reverseStock(context, documentOf(movement))) {
    if (tipo !== "SAIDA" || saldo >= 0) continue;
    const left = Math.max(0, saldo + quantidade).toLocaleString("pt-BR", { maximumFractionDigits: 3 });
    throw new Refusal(409, "ESTOQUE_INSUFICIENTE", `${labelOf(movement)} não pode ser cancelada: de ${produtoNome} só restam ${left} ${un} em ${estoqueNome}.`);
  }
}

rule(StockMovementService.method.cancela, ({ movementId = "", motivo = "" }, context) =>
  context.transaction(() => {
    const movement = movements(context).get(movementId);
    if (movement.situacao === "CANCELADA") return { stockMovement: movement };
    if (!motivo.trim()) throw invalid("Informe o motivo do cancelamento.", "motivo");
    if (movement.situacao === "FINALIZADA") {
      takeBackTitles(context, { origem: ORIGIN, origemId: movementId }, motivo);
      returnGoods(context, movement);
    }
    return {
      stockMovement: movements(context).update(movementId, {
        ...movement,
        situacao: "CANCELADA",
        motivoCancelamento: motivo.trim(),
        dataHoraCancelamento: new Date().toISOString(),
        cancelamentoUsuarioId: context.caller.user?.id,
        cancelamentoUsuarioNome: context.caller.user?.name,
      }),
    };
  }),
);
