/**
 * Work that others do with the company's own material: a note takes the material along, and theirs brings the goods that they have made. Where a
 * production order reports the same, material and goods have moved already.
 */
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { round } from "../../../src/core/money/money.ts";
import { isSentToWork, isWork } from "../../../src/modules/nfe/shared/codes.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { isStanding } from "../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { notes } from "../nfe/shared/notes.ts";
import { documentOf, followDeliveries } from "../nfe/shared/stock.ts";
import { movementOf, moveStock } from "../stock/shared/moveStock.ts";

/** Material that was sent out is back by then, made into something or not. */
const DAYS_OUT = 180;
/** The note of the work is accepted, and the work reported, around the day on which its goods come. */
const DAYS_APART = 30;

interface Noted {
  movement: MovimentoEstoqueJson;
  lineId: string;
}

const lately = (context: Context, match: MovimentoEstoqueJson, days: number): MovimentoEstoqueJson[] =>
  context
    .records(MovimentoEstoqueSchema)
    .list({
      match,
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: startOf(addDays(today(), -days)) }],
      orderBy: [{ fieldName: "createdAt" }],
      limit: 0,
    })
    // Numbered units are named by whoever moves them.
    .filter((movement) => isStanding(movement) && !movement.serial?.serialNumbers?.length);

/** Those of the movements that belong to a note's item with such a CFOP. */
const ofItems = (context: Context, moved: MovimentoEstoqueJson[], isMeant: (item: { cfop?: string }) => boolean) =>
  moved.flatMap((movement): Noted[] => {
    const note = notes(context).find(movement.origemId!);
    const item = note?.produtos?.find(
      (one) => isMeant(one) && movementOf(context, documentOf(note), one.id!)?.id === movement.id,
    );
    return item ? [{ movement, lineId: item.id! }] : [];
  });

const total = (moved: readonly MovimentoEstoqueJson[]) =>
  round(
    moved.reduce((sum, { quantidade = 0 }) => sum + quantidade, 0),
    6,
  );

/** What notes have moved of a product, if that is at least half of what somebody reports. */
interface Found {
  noted: Noted[];
  quantity: number;
}
function enoughOf(noted: Noted[], quantity: number): Found | undefined {
  const moved = total(noted.map(({ movement }) => movement));
  return quantity > 0 && moved * 2 >= quantity ? { noted, quantity: Math.min(quantity, moved) } : undefined;
}

const textOf = ({ noted: [first], quantity }: Found) => {
  const { un = "", produtoNome = "" } = first!.movement;
  return `${quantityText(quantity)} ${un} de ${produtoNome}`;
};
const noteOf = ({ noted: [first] }: Found) => `pela nota ${first!.movement.origemNumero}`;

/** Takes the movements over from their notes, so that the production order makes them instead. */
function takeOver(context: Context, { noted, quantity }: Found): void {
  let open = quantity;
  for (const { movement, lineId } of noted) {
    const { produtoId = "", estoqueId, valorUnitario, custoUnitario, tipo, quantidade: moved = 0 } = movement;
    const part = Math.min(open, moved);
    if (part <= 0) return;
    open = round(open - part, 6);
    const rest = round(moved - part, 6);
    const line = { lineId, produtoId, estoqueId, valorUnitario, ...(tipo === "ENTRADA" && { custoUnitario }) };
    const document = documentOf(notes(context).get(movement.origemId!));
    moveStock(context, document, [{ ...line, quantidade: tipo === "SAIDA" ? -rest : rest }]);
  }
}

/** For so many days it is known that a material is also taken for other things. */
const KNOWN_DAYS = 14;

/** An exit by which somebody has taken just as much of a material to the kitchen. Once it was for other things, so are the next ones. */
function takenByHand(context: Context, needed: ReadonlyMap<string, number>): MovimentoEstoqueJson | undefined {
  const isJustBefore = (exit: MovimentoEstoqueJson, at: string) =>
    exit.createdAt! < at && exit.createdAt! >= startOf(addDays(dayOf(at), -1));
  for (const [produtoId, quantity] of needed) {
    const moved = (origem: "MANUAL" | "PRODUCAO") => lately(context, { produtoId, origem, tipo: "SAIDA" }, KNOWN_DAYS);
    const exits = moved("MANUAL");
    const taken = exits.findLast(
      (exit) => exit.quantidade === quantity && isJustBefore(exit, new Date().toISOString()),
    );
    const isOther = () =>
      moved("PRODUCAO").some(({ quantidade, createdAt = "" }) =>
        exits.some((exit) => exit.quantidade === quantidade && isJustBefore(exit, createdAt)),
      );
    if (taken && !isOther()) return taken;
  }
  return undefined;
}

/** Material that a note has taken along, or somebody by hand, leaves stock no second time. Without the user's answer he is asked. */
export function takeSentMaterial(context: Context, needed: ReadonlyMap<string, number>, isSent?: boolean): void {
  if (isSent === false) return;
  const taken = takenByHand(context, needed);
  if (taken) {
    const { quantidade, un = "", produtoNome = "", referencia = "" } = taken;
    const text = `${quantityText(quantidade)} ${un} de ${produtoNome} já saíram do estoque pela ${referencia.toLowerCase()}`;
    if (isSent) throw invalid(`${text}. Cancele essa saída: a produção já dá baixa no material.`);
    throw new Refusal(409, "MATERIAL_ENVIADO", `${text}. Foi esse material que esta produção usou?`);
  }
  const found = [...needed].flatMap(([produtoId, quantity]) => {
    const left = lately(context, { produtoId, origem: "NFE", tipo: "SAIDA" }, DAYS_OUT);
    return (
      enoughOf(
        ofItems(context, left, ({ cfop }) => isSentToWork(cfop)),
        quantity,
      ) ?? []
    );
  });
  const [first, ...others] = found;
  if (first && !isSent)
    throw new Refusal(
      409,
      "MATERIAL_ENVIADO",
      `${textOf(first)}${others.length ? " e outros materiais" : ""} já saíram do estoque ${noteOf(first)}, para quem trabalha neles. Foi esse material que esta produção usou? Então ele não sai de novo.`,
    );
  for (const one of found) takeOver(context, one);
}

/** Goods that the note of the work has brought come in no second time. Without the user's answer he is asked. */
export function takeNotedGoods(
  context: Context,
  { productId: produtoId }: ProductionOrderJson,
  quantity: number,
  isSame?: boolean,
): void {
  if (isSame === false) return;
  const came = lately(context, { produtoId, origem: "NFE_ENTRADA", tipo: "ENTRADA" }, DAYS_APART);
  const found = enoughOf(ofItems(context, came, isWork), quantity);
  if (found && !isSame)
    throw new Refusal(
      409,
      "JA_MOVIDO",
      `${textOf(found)} já entraram ${noteOf(found)}, de quem trabalhou neles. São os desta produção? Então eles não entram de novo.`,
    );
  if (found) takeOver(context, found);
}

followDeliveries({
  turn: "made",
  entering(context, { produtos = [] }, lines, isSame) {
    const works = new Set(produtos.filter(isWork).map(({ id }) => id));
    const made = new Map(
      lines.flatMap((line) => {
        if (isSame === false || !works.has(line.lineId)) return [];
        const reported = lately(
          context,
          { produtoId: productIdOf(line), origem: "PRODUCAO", tipo: "ENTRADA" },
          DAYS_APART,
        );
        return total(reported) * 2 >= line.quantidade && reported.length ? [[line, reported.at(-1)!.referencia!]] : [];
      }),
    );
    if (!made.size) return { lines: [...lines], told: [] };
    const names = new Intl.ListFormat("pt-BR").format([...new Set(made.values())].map((name) => name.toLowerCase()));
    if (!isSame) throw new Refusal(409, "MESMA_ENTREGA", `Estas mercadorias já entraram pela ${names}?`);
    return {
      lines: lines.map((line) => (made.has(line) ? { ...line, quantidade: 0 } : line)),
      told: [`Mercadorias já no estoque pela ${names}.`],
    };
  },
  left: () => {},
});
