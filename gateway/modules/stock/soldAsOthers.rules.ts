/**
 * A dear article that is entered at the till as its cheap neighbour is missed by nobody until somebody counts: then one is short, and the other over.
 * Wrong labels lead to the same, so whoever releases refunds reads what it has cost, and no name.
 */
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { formataDinheiro, quantityText } from "../../../src/core/format/numbers.ts";
import { foldWords } from "../../../src/core/format/text.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isStanding, sourcesWhere } from "../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../core/context.ts";
import { someOf, WORTH_A_LOOK } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { joinWeek, tellsAgain, type ToldSums } from "../../core/weekWord.ts";

const permission = "vendas.pedido.estorno";
const KIND = "gateway.SoldAsOthers";
/** Shelf after shelf may be counted on days of its own. */
const DAYS = 28;
/** Less is miscounted anywhere, and in a large shop so is more: it has to be this many times what its counts usually find. */
const LEAST = 8;
const FAR_MORE = 6;
/** Both differences have other causes as well, but two of quite different sizes have nothing to do with each other. */
const ALIKE = 0.75;

const FACTS = ["createdAt", "estornadoPorId", "estornoDeId", "produtoId", "quantidade", "tipo"] as const;

const movedBy = (all: readonly MovimentoEstoqueJson[]): number =>
  all
    .filter(isStanding)
    .reduce((sum, { quantidade = 0, tipo }) => sum + (tipo === "SAIDA" ? -quantidade : quantidade), 0);

interface Counted {
  product: ProdutoJson;
  /** How many more than expected, or below 0 how many fewer. */
  found: number;
  /** Moments of the counts. */
  first: string;
  last: string;
}

/** Where counts have found far more or fewer than usual. */
function countedIn(context: Context, from: string, until: string): Counted[] {
  const moved = context.records(MovimentoEstoqueSchema).parts([...FACTS], {
    match: { origem: "AJUSTE" },
    conditions: between("createdAt", from, until),
    orderBy: [{ fieldName: "createdAt" }],
  });
  const all = Array.from(
    Map.groupBy(moved, ({ produtoId = "" }) => produtoId),
    ([id, own]) => ({ id, found: movedBy(own), first: own[0]!.createdAt!, last: own.at(-1)!.createdAt! }),
  ).filter(({ found }) => found);
  // Two goods that were mixed up say nothing of the others.
  const others = all
    .map(({ found }) => Math.abs(found))
    .toSorted((one, other) => one - other)
    .slice(0, -2);
  const least = Math.max(LEAST, FAR_MORE * (others[(others.length - 1) >> 1] ?? 0));
  return all.flatMap(({ id, ...one }) => {
    const product = Math.abs(one.found) >= least ? context.records(ProdutoSchema).find(id) : undefined;
    return product ? { product, ...one } : [];
  });
}

/** Whether the goods that are over may have been sold as it says: nobody has bought as many of what was only found somewhere. */
function wasSold(context: Context, { product, found, first, last }: Counted): boolean {
  const before = (moment: string, origem: string[]) => [
    ...context.records(MovimentoEstoqueSchema).parts([...FACTS], {
      match: { produtoId: product.id, origem },
      conditions: [{ fieldName: "createdAt", operator: "LT", value: moment }],
    }),
  ];
  const counts = before(first, ["AJUSTE"]).map(({ createdAt = "" }) => createdAt);
  const countedAt = counts.reduce((latest, at) => (at > latest ? at : latest), "");
  return -movedBy(before(last, sourcesWhere("isSale")).filter(({ createdAt = "" }) => createdAt > countedAt)) >= found;
}

interface Pair {
  short: Counted;
  over: Counted;
  count: number;
  missing: Cents;
}

/** In Portuguese a name begins with what the thing is: "Vinho reserva", "Vinho de mesa". */
const kindsOf = ({ categoriaId, nome }: ProdutoJson): string[] =>
  [categoriaId ?? "", foldWords(nome).split(" ")[0]!].filter(Boolean);

function pairsOf(counted: readonly Counted[]): Pair[] {
  const neighbours = new Map<string, Counted[]>();
  for (const one of counted.filter(({ found }) => found > 0))
    for (const kind of kindsOf(one.product)) neighbours.set(kind, [...(neighbours.get(kind) ?? []), one]);
  return counted
    .filter(({ found }) => found < 0)
    .flatMap((short) =>
      [...new Set(kindsOf(short.product).flatMap((kind) => neighbours.get(kind) ?? []))].flatMap((over): Pair[] => {
        const [count, most] = [-short.found, over.found].toSorted((one, other) => one - other) as [number, number];
        const dearer = toCents(short.product.valorUnitario) - toCents(over.product.valorUnitario);
        const missing = Math.round(count * dearer);
        return count >= ALIKE * most && missing >= WORTH_A_LOOK ? [{ short, over, count, missing }] : [];
      }),
    )
    .toSorted((one, other) => other.missing - one.missing);
}

joinWeek({
  permission,
  textOf(context, _from, until, note) {
    const told = structuredClone(context.store.get(KIND, context.orgId, "told")?.data ?? {}) as unknown as ToldSums;
    const used = new Set<Counted>();
    const news = pairsOf(countedIn(context, startOf(addDays(dayOf(until), -DAYS)), until)).flatMap((pair) => {
      const { short, over, count, missing } = pair;
      if (used.has(short) || used.has(over) || !wasSold(context, over)) return [];
      used.add(short).add(over);
      if (!tellsAgain(told, `${short.product.id} ${over.product.id}`, missing, { weeks: DAYS / 7 })) return [];
      return `${quantityText(count)} ${short.product.nome} como ${over.product.nome} (${formataDinheiro(fromCents(missing))} a menos)`;
    });
    note(KIND, "told", told);
    return news.length ? `Pela contagem, um produto pode ter sido vendido como outro mais barato: ${someOf(news)}` : "";
  },
});
