/** Samples of products with batches in every state, and with serial numbers. */
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import type { StockSource } from "../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../core/context.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { settled } from "./shared/batches.ts";
import { moveStock } from "./shared/moveStock.ts";
import { setSerialStatus } from "./shared/serials.ts";

export const after = ["merchandise", "soldGlasses"];

/**
 * Local midnight, shifted by calendar days, so that a clock change in between doesn't move the
 * date. The result is written in UTC: at three hours behind it, midnight reads as 03:00.
 */
const day = (days: number) => {
  const date = new Date();
  date.setHours(0, 0, 0, 0);
  date.setDate(date.getDate() + days);
  return date.toISOString();
};

/**
 * Dates are kept as distances from today, so a batch is as fresh or as stale as intended on
 * whatever day the samples are made.
 */
interface BatchSample {
  number: string;
  quantity: number;
  /** Day of production, in days from today. */
  made: number;
  /**
   * Last day in days from today: -2 is past, 0 is today. Left out, the batch gets no expiration
   * date.
   */
  expires?: number;
  /**
   * Set on the stored batch after its movements, not on the line that brings the goods in.
   */
  blocked?: boolean;
  /** Quantity sold since. */
  gone?: number;
}

/**
 * Between them the batches cover the states: CM-118 has expired with 2.4 kg left, I2207 is sold
 * out, I2231 ends today, I2242 is blocked, and the rest are in date at different distances.
 */
const dairy: { product: ProdutoJson; category: string; batches: BatchSample[] }[] = [
  {
    category: "Queijos",
    product: {
      nome: "Queijo da Canastra meia cura",
      codigoProduto: "9001",
      un: "KG",
      isFracionavel: true,
      ncm: "04069020",
      valorUnitario: 79.9,
      precoCusto: 46,
      quantidadeMinima: 4,
    },
    batches: [
      { number: "CM-118", quantity: 2.4, made: -62, expires: -2 },
      { number: "CM-124", quantity: 8, made: -53, expires: 7 },
      { number: "CM-131", quantity: 12.5, made: -30, expires: 30 },
    ],
  },
  {
    category: "Queijos",
    product: {
      nome: "Iogurte natural integral 170 g",
      codigoProduto: "9002",
      un: "UN",
      ncm: "04032000",
      valorUnitario: 6.9,
      precoCusto: 3.6,
      quantidadeMinima: 24,
    },
    batches: [
      { number: "I2207", quantity: 48, made: -40, expires: -8, gone: 48 },
      { number: "I2231", quantity: 6, made: -30, expires: 0 },
      { number: "I2240", quantity: 36, made: -12, expires: 18 },
      { number: "I2242", quantity: 12, made: -10, expires: 20, blocked: true },
      { number: "I2251", quantity: 60, made: -2, expires: 58 },
    ],
  },
];

/**
 * The category is found by its name. If there is none, the product is created without one instead
 * of failing. The status stands before the spread, so a product may bring its own, while the tax
 * unit and the category stand after it and win.
 */
function add(context: Context, product: ProdutoJson, category: string): ProdutoJson {
  const group = context.records(CategoriaSchema).first({ match: { nome: category } });
  return context
    .records(ProdutoSchema)
    .create({ situacao: "ATIVO", ...product, unTrib: product.un, categoriaId: group?.id, categoriaNome: group?.nome });
}

/**
 * Creates a product under batch control and lets each batch arise from a stock movement, so that
 * quantities and history agree. Control is switched on here, which is why the list above doesn't
 * mention it.
 */
function addDairy(context: Context, { product, category, batches }: (typeof dairy)[number]): void {
  const { id: produtoId = "", precoCusto: custoUnitario } = add(
    context,
    { ...product, hasBatchControl: true },
    category,
  );
  // Entry and exit share this batch data, so that both name the same batch of the product.
  for (const { number, quantity, made, expires, blocked, gone } of batches) {
    const batch = {
      batchNumber: number,
      manufacturingDate: day(made),
      expirationDate: expires === undefined ? undefined : day(expires),
    };
    // Product and batch number are part of the origin, so each batch has an entry and an exit of
    // its own, and two batches of one cheese are not taken for the same document.
    const document = (key: string, referencia: string, createdAt: string) => ({
      origem: "MANUAL" as const,
      origemId: `${key} ${produtoId} ${number}`,
      referencia,
      createdAt,
    });
    // Goods arrive the day after production: made -62 gives an entry 61 days ago.
    moveStock(context, document("entrada", "Compra na fazenda", day(made + 1)), [
      { lineId: "1", produtoId, quantidade: quantity, custoUnitario, batch },
    ]);
    // The exit lies 19 days after the entry, so there is stock to take from. I2207 was made 40
    // days ago, came in 39 days ago and left 20 days ago, before it expired 8 days ago; 48 less 48
    // leaves nothing.
    if (gone)
      moveStock(context, document("saida", "Café da manhã da feira", day(made + 20)), [
        { lineId: "1", produtoId, quantidade: -gone, batch },
      ]);
    const batchRecords = context.records(BatchSchema);
    // The batch is read back only now, because the entry above is what brings it into being;
    // before that there would be no record to find.
    const stored = batchRecords.first({ match: { productId: produtoId, batchNumber: number } })!;
    // Blocking comes last, after the movements are booked, and the changed record passes through
    // settled before it is stored.
    if (blocked) batchRecords.update(stored.id!, settled({ ...stored, status: "BATCH_STATUS_BLOCKED" }));
  }
}

/**
 * Ten units come in together, and the first four then go different ways: given away, missing at a
 * count, damaged and repaired. The other six stay as they came.
 */
function addGrinders(context: Context): void {
  const product = {
    nome: "Moedor de café elétrico",
    codigoProduto: "9003",
    un: "UN",
    ncm: "85094050",
    valorUnitario: 689,
    precoCusto: 410,
    hasSerialControl: true,
  };
  const { id: produtoId = "" } = add(context, product, "Utensílios e cozinha");
  // Steps of seven make numbers that don't follow one another: MC26-4101, MC26-4108 and so on up
  // to MC26-4164.
  const numbers = Array.from({ length: 10 }, (_, index) => `MC26-${String(4101 + index * 7)}`);
  const document = (origem: StockSource, key: string, referencia: string, age: number) => ({
    origem,
    origemId: `${key} ${produtoId}`,
    referencia,
    createdAt: day(-age),
  });
  // The quantity is taken from the list of numbers, so that there is one serial number for each
  // piece.
  moveStock(context, document("MANUAL", "entrada", "Compra de moedores", 45), [
    {
      lineId: "1",
      produtoId,
      quantidade: numbers.length,
      custoUnitario: product.precoCusto,
      serial: { serialNumbers: numbers },
    },
  ]);
  const serials = context.records(SerialSchema);
  // Looks a unit up by its number whenever it is called, so the entry must have been booked
  // before. Exits name units by record id, not by serial number.
  const unit = (index: number) => serials.first({ match: { productId: produtoId, serialNumber: numbers[index] } })!;
  moveStock(context, document("MANUAL", "saida", "Brinde do aniversário da loja", 12), [
    { lineId: "1", produtoId, quantidade: -1, serial: { ids: [unit(0).id!] } },
  ]);
  // Second exit of a single unit: of the ten that came in, eight remain by the movements.
  moveStock(context, document("AJUSTE", "contagem", "Contagem da vitrine", 5), [
    { lineId: "1", produtoId, quantidade: -1, serial: { ids: [unit(1).id!] } },
  ]);
  // Only the status changes here; no movement is booked for the damaged unit.
  setSerialStatus(context, [unit(2).id!], "SERIAL_STATUS_DAMAGED", { document: "Caiu da vitrine" });
  const repaired = unit(3);
  serials.update(repaired.id!, {
    ...repaired,
    components: [
      { description: "Motor", serialNumber: "MT-55812" },
      { description: "Lâminas", serialNumber: "LC-0093" },
    ],
  });
}

const sample: Sample = (context) => {
  for (const goods of dairy) addDairy(context, goods);
  addGrinders(context);
};
export default sample;
