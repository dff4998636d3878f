/** Register of serial numbers. Where a unit is follows from stock movements and loans, and is never typed. */
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { SerialSchema, SerialService, type SerialJson } from "#schema/serial/serial_pb.js";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { activeVariations } from "../../../src/modules/products/shared/variations.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import type { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { changeSale } from "../orders/shared/sale.ts";
import { stockLocation } from "./shared/locations.ts";
import { cleanSerial, isAvailable } from "./shared/serials.ts";

// The three lists are taken out of the request and become filter conditions, so the generic
// handler sees nothing but an ordinary filter. Values within one list are alternatives.
rule(SerialService.method.list, ({ productIds, stockIds, statuses, ...request }, _context, generic) => {
  // An empty or omitted list yields no condition at all: it means no restriction, not that nothing
  // matches.
  const anyOf = (fieldName: string, values: readonly string[] = []) =>
    values.length ? [{ fieldName, operator: "IN" as const, value: `'${values.join("','")}'` }] : [];
  const conditions = [
    ...(request.filter?.conditions ?? []),
    ...anyOf("productId", productIds),
    ...anyOf("stockId", stockIds),
    ...anyOf("status", statuses),
  ];
  // `conditions` comes after the spread filter so that it replaces the caller's own list, which
  // was already copied into it above.
  return generic({ ...request, filter: { ...request.filter, conditions } });
});

/**
 * A component row stays when either its description or its number has text, and only rows blank in
 * both are dropped. Without a component list the field stays undefined.
 */
const clean = (serial: SerialJson): SerialJson => ({
  ...serial,
  serialNumber: cleanSerial(serial.serialNumber ?? ""),
  components: serial.components?.filter(({ description, serialNumber }) => description?.trim() || serialNumber?.trim()),
});

/** Further back, nobody waits for his unit. */
const MOST_SALES = 100;

/** What open sales have taken from the balance without naming the units, such as a guitar that was ordered for one customer. */
function takenUnnamed(context: Context, produtoId: string, estoqueId: string): MovimentoEstoqueJson[] {
  // The limit counts movements before the filter below runs, so an open sale behind a hundred
  // newer ones is not found.
  const left = context.records(MovimentoEstoqueSchema).list({
    match: { produtoId, estoqueId, tipo: "SAIDA", origem: "VENDA" },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: MOST_SALES,
  });
  // An order that isn't found counts as closed, and its movement is left out.
  const isOpen = (id = "") => context.records(PedidoSchema).find(id)?.situacao === "PENDENTE";
  return left.filter(
    ({ estornadoPorId, serial, origemId }) => !estornadoPorId && !serial?.ids?.length && isOpen(origemId),
  );
}

/** Names the unit in the sale that waits for it. Where that can't be changed now, its seller chooses the unit there. */
function nameInSale(context: Context, orderId: string, { id = "", productId, serialNumber = "" }: SerialJson): void {
  const serial = { ids: [id], serialNumbers: [serialNumber] };
  // A line that already names units keeps them, so calling this again for the same order can't
  // replace a choice.
  const isWaiting = (line: PedidoProdutoJson) => productIdOf(line) === productId && !line.serial?.ids?.length;
  const name = (order: PedidoJson) => ({
    ...order,
    produtos: order.produtos?.map((line) => (isWaiting(line) ? { ...line, serial } : line)),
  });
  try {
    context.transaction(() => changeSale(context, orderId, name, undefined, null));
  } catch (error) {
    // A refusal is swallowed because the new serial should stand even when the sale can't take it.
    // Anything else is a real failure and goes on to the caller.
    if (!(error instanceof Refusal)) throw error;
  }
}

/** Adds the serial number of a unit that is there without one, be it free or promised to somebody. New units need a stock entry. */
rule(SerialService.method.create, ({ serial = {} }, context, generic) => {
  const product = context.records(ProdutoSchema).get(serial.productId ?? "");
  if (!product.hasSerialControl) throw invalid(`${product.nome} não controla número de série.`, "serial.productId");
  if (activeVariations(product).length)
    throw invalid(`Escolha a variação de ${product.nome}: as séries são de cada uma delas.`, "serial.productId");
  const location = stockLocation(context, serial.stockId);
  // A location the product has no entry for counts as zero.
  const free = product.estoques?.[location.id!]?.quantidade ?? 0;
  const numbered = context
    .records(SerialSchema)
    .count({ match: { productId: product.id, stockId: location.id, status: "SERIAL_STATUS_AVAILABLE" } });
  // Open sales are looked at only once all units in the balance have numbers. With a balance of 2
  // and one numbered unit, the new number belongs to a free unit, `taken` stays empty and no sale
  // is touched.
  const taken = numbered >= free ? takenUnnamed(context, product.id!, location.id!) : [];
  // Units that open sales took are added back, since they left the balance but not yet the house.
  // Balance 0 and one open sale of 1 gives 1, so one number may be added. Balance -1 with the same
  // sale gives 0 and is refused, because that unit never came in.
  const held = taken.reduce((sum, { quantidade = 0 }) => sum + quantidade, free);
  if (numbered >= held) {
    const all =
      held > 0
        ? `Todas as unidades de ${product.nome} em ${location.nome} já têm número de série.`
        : `Não há ${product.nome} em ${location.nome}: ainda não entrou, ou já foi vendido.`;
    throw invalid(`${all} O que chegou e ainda não foi lançado vai em Entradas.`, "serial.serialNumber");
  }
  // Names and location come last so that the stored records win over whatever the caller sent
  // along.
  const answer = generic({
    serial: clean({ ...serial, productName: product.nome, stockId: location.id, stockName: location.nome }),
  });
  const [waiting] = taken;
  // Only a single movement of a single unit leaves no doubt whom the unit is for. With two waiting
  // sales, or one of 2 units, the serial is created and stays unassigned.
  if (taken.length !== 1 || waiting!.quantidade !== 1) return answer;
  nameInSale(context, waiting!.origemId!, answer.serial!);
  // Read again, because naming the unit in the sale may have changed the record since `generic`
  // answered.
  return { serial: context.records(SerialSchema).get(answer.serial!.id!) };
});

rule(SerialService.method.update, ({ id = "", serial = {}, ...request }, context, generic) => {
  // Product and location are taken from the stored record and put over the caller's values, so an
  // edit can't move a unit or turn it into another product.
  const { productId, productName, stockId, stockName } = context.records(SerialSchema).get(id || serial.id || "");
  return generic({ ...request, id, serial: clean({ ...serial, productId, productName, stockId, stockName }) });
});

rule(SerialService.method.delete, (request, context, generic) => {
  const serial = context.records(SerialSchema).get(request.id ?? "");
  if (!isAvailable(serial))
    throw invalid(
      `A série ${serial.serialNumber} não está no estoque e fica no cadastro, para que se saiba onde está.`,
      "id",
    );
  return generic(request);
});
