/** Register of serial numbers. Where a unit is follows from stock movements and loans, and is never typed. */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { SerialSchema, SerialService, type SerialJson } from "#schema/serial/serial_pb.js";
import { activeVariations } from "../../../src/modules/products/shared/variations.ts";
import { invalid } from "../../core/errors.ts";
import type { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { stockLocation } from "./shared/locations.ts";
import { cleanSerial, isAvailable } from "./shared/serials.ts";

rule(SerialService.method.list, ({ productIds, stockIds, statuses, ...request }, _context, generic) => {
  const anyOf = (fieldName: string, values: readonly string[] = []) =>
    values.length ? [{ fieldName, operator: "IN" as const, value: `'${values.join("','")}'` }] : [];
  const conditions = [
    ...(request.filter?.conditions ?? []),
    ...anyOf("productId", productIds),
    ...anyOf("stockId", stockIds),
    ...anyOf("status", statuses),
  ];
  return generic({ ...request, filter: { ...request.filter, conditions } });
});

const clean = (serial: SerialJson): SerialJson => ({
  ...serial,
  serialNumber: cleanSerial(serial.serialNumber ?? ""),
  components: serial.components?.filter(({ description, serialNumber }) => description?.trim() || serialNumber?.trim()),
});

/** Further back, nobody waits for his unit. */
const MOST_SALES = 100;

/** Units that open sales have taken from the balance without naming them, such as a guitar that was ordered for one customer. */
function takenUnnamed(context: Context, produtoId: string, estoqueId: string): number {
  const left = context.records(MovimentoEstoqueSchema).list({
    match: { produtoId, estoqueId, tipo: "SAIDA", origem: "VENDA" },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: MOST_SALES,
  });
  const isOpen = (id = "") => context.records(PedidoSchema).find(id)?.situacao === "PENDENTE";
  return left
    .filter(({ estornadoPorId, serial, origemId }) => !estornadoPorId && !serial?.ids?.length && isOpen(origemId))
    .reduce((sum, { quantidade = 0 }) => sum + quantidade, 0);
}

/** Adds the serial number of a unit that is there without one, be it free or promised to somebody. New units need a stock entry. */
rule(SerialService.method.create, ({ serial = {} }, context, generic) => {
  const product = context.records(ProdutoSchema).get(serial.productId ?? "");
  if (!product.hasSerialControl) throw invalid(`${product.nome} não controla número de série.`, "serial.productId");
  if (activeVariations(product).length)
    throw invalid(`Escolha a variação de ${product.nome}: as séries são de cada uma delas.`, "serial.productId");
  const location = stockLocation(context, serial.stockId);
  const free = product.estoques?.[location.id!]?.quantidade ?? 0;
  const numbered = context
    .records(SerialSchema)
    .count({ match: { productId: product.id, stockId: location.id, status: "SERIAL_STATUS_AVAILABLE" } });
  const held = numbered >= free ? free + takenUnnamed(context, product.id!, location.id!) : free;
  if (numbered >= held) {
    const all =
      held > 0
        ? `As ${held} unidades de ${product.nome} em ${location.nome} já têm número de série.`
        : `Não há ${product.nome} em ${location.nome}: o que entrou já foi vendido.`;
    throw invalid(`${all} Só o que chegar a mais vai em Entradas.`, "serial.serialNumber");
  }
  return generic({
    serial: clean({ ...serial, productName: product.nome, stockId: location.id, stockName: location.nome }),
  });
});

rule(SerialService.method.update, ({ id = "", serial = {}, ...request }, context, generic) => {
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
