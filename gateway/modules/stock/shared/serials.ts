/** Updates serial numbers with stock movements; called by `moveStock`. */
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { ProdutoJson, SerialInfoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema, type SerialJson, type SerialStatusJson } from "#schema/serial/serial_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { keepWithOwner } from "../../../core/samples/examples.ts";

keepWithOwner(SerialSchema.typeName, ({ productId }) => productId);

const AVAILABLE = "SERIAL_STATUS_AVAILABLE";

export const isAvailable = ({ status = AVAILABLE }: SerialJson): boolean => status === AVAILABLE;

/** How many units of a product can be chosen to leave stock. */
export const countAvailable = (context: Context, productId: string): number =>
  context.records(SerialSchema).list({ match: { productId } }).filter(isAvailable).length;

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
/** Whether a unit is set apart, for instance as damaged: finding it in a count does not release it for sale. */
export const isSetApart = ({ status = AVAILABLE }: SerialJson): boolean => Boolean(remedies[status]);

const refuse = (message: string) => new Refusal(409, "SERIE_INDISPONIVEL", message);
/** Removes blanks, which scanners and suppliers add. */
export const cleanSerial = (serialNumber: string): string => serialNumber.replace(/\s/g, "");

/** The named units without duplicates: by id, else by number. New numbers have no id yet. */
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

/** Updates the units of a movement, whose quantity has a sign; answers their ids and numbers. */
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
  // Incoming goods may get the rest of their numbers later.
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
      // Units missing in a count are lost, not sold.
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

/** Refuses to count units that were set apart, which would release them for sale. */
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

/** Units that a complete return brings back; for a part, the user must choose them. */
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

/** Changes the state of units without a stock movement, such as lent equipment that is lost or damaged. `from` is the required state. */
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
