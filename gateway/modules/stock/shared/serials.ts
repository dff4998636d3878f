/** Units with a serial number go with the movements of their product: `moveStock` calls this. */
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { ProdutoJson, SerialInfoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema, type SerialJson, type SerialStatusJson } from "#schema/serial/serial_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { keepWithOwner } from "../../../core/samples/examples.ts";

keepWithOwner(SerialSchema.typeName, ({ productId }) => productId);

const AVAILABLE = "SERIAL_STATUS_AVAILABLE";

export const isAvailable = ({ status = AVAILABLE }: SerialJson): boolean => status === AVAILABLE;

const whereabouts: Partial<Record<SerialStatusJson, string>> = {
  SERIAL_STATUS_SOLD: "já saiu do estoque",
  SERIAL_STATUS_BLOCKED: "está bloqueada",
  SERIAL_STATUS_LOANED: "está em comodato",
  SERIAL_STATUS_LOST: "consta como perdida",
  SERIAL_STATUS_DAMAGED: "está danificada",
};

const remedies: Partial<Record<SerialStatusJson, string>> = {
  SERIAL_STATUS_LOANED: "Registre antes a devolução dela em Custódias.",
  SERIAL_STATUS_BLOCKED: "Quando puder ser vendida, dê entrada dela em Entradas de estoque.",
  SERIAL_STATUS_DAMAGED: "Depois do conserto, dê entrada dela em Entradas de estoque.",
};
/** Who finds such a unit on the shelf does not say that it may be sold. */
export const isSetApart = ({ status = AVAILABLE }: SerialJson): boolean => Boolean(remedies[status]);

const refuse = (message: string) => new Refusal(409, "SERIE_INDISPONIVEL", message);
/** Scanners and suppliers add blanks. */
export const cleanSerial = (serialNumber: string): string => serialNumber.replace(/\s/g, "");

/** The units that are named, each once: by id, else by number. Numbers that are new to the product come without an id. */
function unitsOf(context: Context, productId: string, { ids = [], serialNumbers = [] }: SerialInfoJson): SerialJson[] {
  const serials = context.records(SerialSchema);
  const units = new Map<string, SerialJson>();
  for (let index = 0; index < Math.max(ids.length, serialNumbers.length); index++) {
    const serialNumber = cleanSerial(serialNumbers[index] ?? "");
    const known =
      (ids[index] ? serials.find(ids[index]) : undefined) ??
      (serialNumber ? serials.first({ match: { productId, serialNumber } }) : undefined);
    if (known && known.productId !== productId)
      throw invalid(`A série ${known.serialNumber} é de outro produto.`, "serial");
    if (!known && !serialNumber) throw refuse("Uma das séries escolhidas não está mais no cadastro. Escolha outra.");
    const key = known?.id ?? serialNumber.toLowerCase();
    if (units.has(key))
      throw refuse(`A série ${known?.serialNumber ?? serialNumber} foi informada duas vezes. Cada unidade tem a sua.`);
    units.set(key, known ?? { serialNumber });
  }
  return [...units.values()];
}

/** Marks the units of a movement, whose quantity bears its sign, and answers them with ids and numbers. */
export function moveSerials(
  context: Context,
  product: ProdutoJson | undefined,
  movement: MovimentoEstoqueJson,
): SerialInfoJson | undefined {
  const { quantidade = 0, serial, estornoDeId, produtoId = "", estoqueId, estoqueNome, origem } = movement;
  if (!serial?.ids?.length && !serial?.serialNumbers?.length) return undefined;
  if (!estornoDeId && !product?.hasSerialControl) return undefined;
  const name = product?.nome ?? movement.produtoNome ?? "";
  const units = unitsOf(context, produtoId, serial);
  const isOut = quantidade < 0;
  const size = Math.abs(quantidade);
  // What comes in may get the rest of its numbers later.
  if (units.length > size || (isOut && !estornoDeId && units.length < size)) {
    throw invalid(
      `Informe um número de série para cada unidade de ${name}: há ${units.length} para ${size.toLocaleString("pt-BR")}.`,
      "serial",
    );
  }
  const wayOut = estornoDeId ? ": a entrada dela não pode ser estornada." : ". Escolha outra.";
  const stored = units.map((unit) => {
    const { id, serialNumber, status = AVAILABLE } = unit;
    if (isOut && !id) throw refuse(`A série ${serialNumber} de ${name} não está no estoque.`);
    if (isOut && !isAvailable(unit)) throw refuse(`A série ${serialNumber} de ${name} ${whereabouts[status]}${wayOut}`);
    if (isOut && unit.stockId !== estoqueId)
      throw refuse(`A série ${serialNumber} de ${name} está em ${unit.stockName}, não em ${estoqueNome}.`);
    if (!isOut && id && isAvailable(unit)) throw refuse(`A série ${serialNumber} de ${name} já está no estoque.`);
    const next: SerialJson = {
      ...unit,
      // What a count misses was not sold.
      status: !isOut ? AVAILABLE : origem === "AJUSTE" && !estornoDeId ? "SERIAL_STATUS_LOST" : "SERIAL_STATUS_SOLD",
      productId: produtoId,
      productName: name,
      stockId: estoqueId,
      stockName: estoqueNome,
      document: movement.referencia,
      personId: movement.pessoaId,
      personName: movement.pessoaNome,
      movedAt: movement.createdAt ?? new Date().toISOString(),
    };
    const serials = context.records(SerialSchema);
    return id ? serials.update(id, next) : serials.create(next);
  });
  return { ids: stored.map(({ id }) => id!), serialNumbers: stored.map(({ serialNumber }) => serialNumber!) };
}

/** Units that left the stock and were set apart since are not counted into it again: that would bring them on sale. */
export function refuseSetApart(context: Context, productId: string, { serialNumbers = [] }: SerialInfoJson = {}): void {
  const found = serialNumbers.length
    ? context.records(SerialSchema).list({ match: { productId, serialNumber: serialNumbers.map(cleanSerial) } })
    : [];
  for (const unit of found.filter(isSetApart)) {
    const last = context.records(MovimentoEstoqueSchema).first({
      match: { produtoId: productId },
      conditions: [{ fieldName: "serial.ids", operator: "EQUALS", value: unit.id }],
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    });
    if (last?.tipo === "SAIDA")
      throw refuse(`A série ${unit.serialNumber} ${whereabouts[unit.status!]}. ${remedies[unit.status!]}`);
  }
}

/** The units that a return brings back: those still out, when all of them come. Of a part, somebody must say which. */
export function returnedSerials(
  { serial }: MovimentoEstoqueJson,
  earlier: readonly MovimentoEstoqueJson[],
  quantity: number,
): SerialInfoJson | undefined {
  const back = new Set(earlier.flatMap((movement) => movement.serial?.ids ?? []));
  const out = (serial?.ids ?? [])
    .map((id, index) => ({ id, number: serial!.serialNumbers![index] }))
    .filter(({ id }) => !back.has(id));
  if (!out.length || out.length > quantity) return undefined;
  return { ids: out.map(({ id }) => id), serialNumbers: out.map(({ number }) => number) };
}

/**
 * For what happens to units outside of stock movements, such as equipment that is lent, lost or damaged there: `from` says
 * in which state they must be.
 */
export function setSerialStatus(
  context: Context,
  ids: readonly string[],
  status: SerialStatusJson,
  {
    from,
    document = "",
    personId = "",
    personName = "",
  }: { from?: SerialStatusJson; document?: string; personId?: string; personName?: string } = {},
): void {
  const serials = context.records(SerialSchema);
  context.transaction(() => {
    for (const unit of ids.map((id) => serials.get(id))) {
      const { status: now = AVAILABLE } = unit;
      if (from && now !== from) {
        throw refuse(
          `A série ${unit.serialNumber} de ${unit.productName} ${whereabouts[now] ?? "está disponível no estoque"}.`,
        );
      }
      serials.update(unit.id!, { ...unit, status, document, personId, personName, movedAt: new Date().toISOString() });
    }
  });
}
