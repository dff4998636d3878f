/** Readings of the nozzles' totalisers in a period: litres sold, and gaps between the readings. */
import type { AbastecimentoJson, SaltoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { BombaSchema, type BombaJson } from "#schema/bomba/bomba_pb.js";
import { formataNumero } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { litres3 } from "../../../src/modules/forecourt/shared/fuel.ts";
import type { Context } from "../../core/context.ts";
import { fillUps } from "./fillUps.ts";

/** What somebody has set a totaliser from and to. */
interface Intervention {
  numBico: number;
  at: string;
  before: number;
  after: number;
}

/**
 * Whether a totaliser still stands where it did before it was set. Its figure tells, and not the hour: people write down in the
 * morning what a technician did the evening before.
 */
const isStillToSet = (reading: number, { before, after }: Intervention): boolean =>
  Math.abs(reading - before) < Math.abs(reading - after);
const wasSet = (reading: number, { before, after }: Intervention): number => reading + after - before;

export interface Reading {
  numBico: number;
  inicial: number;
  final: number;
  litros: number;
  vendidos: number;
  afericao: number;
  valor: number;
  /** Correction for a totaliser that started again at 0: final - inicial + virada = litros. */
  virada: number;
  saltos: SaltoJson[];
}

/** A reading with its fuel and tank; without them if nothing was sold. */
export type FuelReading = Reading & Pick<AbastecimentoJson, "produtoId" | "produtoNome" | "numTanque">;

/** Litres to add if the totaliser has passed its highest figure and started again at 0. */
function rolledOver(from: number, to: number): number {
  const size = 10 ** String(Math.floor(from)).length;
  return to < from && from > size * 0.9 && to < size * 0.1 ? size : 0;
}

/** No nozzle gives as much between two fill-ups, even if the station's program was silent for weeks. */
const BEYOND_SALES = 100_000;

/** Whether a reading is that of another totaliser, since pump or totaliser were replaced: no fuel moves one like this. */
const isReplaced = (jump: number, list: readonly AbastecimentoJson[]): boolean =>
  jump > BEYOND_SALES || -jump > litresOf(list);

/** Whether the fill-up has a reading. Those typed by hand and those of some pumps have none, but still move the totaliser. */
const hasReadings = ({ encerranteFinal }: AbastecimentoJson): boolean => Number(encerranteFinal ?? 0) > 0;
const litresOf = (list: readonly AbastecimentoJson[]): number =>
  list.reduce((sum, { volume }) => sum + Number(volume ?? 0), 0);

/** The totaliser's reading before these fill-ups, calculated from the first reading. */
function firstReading(list: readonly AbastecimentoJson[]): number {
  const position = list.findIndex(hasReadings);
  return position < 0
    ? 0
    : Math.max(0, litres3(Number(list[position]!.encerranteInicial ?? 0) - litresOf(list.slice(0, position))));
}

/** The reading of one nozzle from its fill-ups, sorted by time; `start` is the reading before them. */
export function readNozzle(
  numBico: number,
  list: readonly AbastecimentoJson[],
  start: number | undefined,
  interventions: readonly Intervention[] = [],
): Reading {
  const inicial = start ?? firstReading(list);
  const saltos: SaltoJson[] = [];
  const pending = new Set(interventions.filter((one) => one.numBico === numBico));
  let [reading, litros, vendidos, afericao, cents] = [inicial, 0, 0, 0, 0];
  for (const fillUp of list) {
    const { dataHora = "", encerranteInicial, encerranteFinal, situacao, volume, valorTotal, valorVendido } = fillUp;
    const first = hasReadings(fillUp) ? Number(encerranteInicial ?? 0) : undefined;
    for (const one of pending) {
      const isDone =
        first === undefined
          ? Date.parse(one.at) <= Date.parse(dataHora) && isStillToSet(reading, one)
          : Math.abs(first - wasSet(reading, one)) < Math.abs(first - reading);
      if (!isDone) continue;
      pending.delete(one);
      reading = wasSet(reading, one);
    }
    const [from, to] =
      first === undefined ? [reading, reading + Number(volume ?? 0)] : [first, Number(encerranteFinal)];
    const jump = litres3(from - reading + rolledOver(reading, from));
    const unseen = isReplaced(jump, list) ? 0 : jump;
    if (jump)
      saltos.push({ dataHora, encerranteFinalAnterior: litres3(reading), encerranteInicial: from, litros: unseen });
    litros += unseen + to - from + rolledOver(from, to);
    reading = to;
    if (situacao === "SITUACAO_AFERIDO") afericao += Number(volume ?? 0);
    if (situacao !== "SITUACAO_VENDIDO") continue;
    vendidos += Number(volume ?? 0);
    cents += toCents(valorVendido || valorTotal);
  }
  for (const one of pending) if (isStillToSet(reading, one)) reading = wasSet(reading, one);
  const final = litres3(reading);
  return {
    numBico,
    inicial,
    final,
    litros: litres3(litros),
    vendidos: litres3(vendidos),
    afericao: litres3(afericao),
    valor: fromCents(cents),
    virada: litres3(litros - (final - inicial)),
    saltos,
  };
}

const between = (from: string, until: string) => [
  { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "GTE", value: from } as const,
  { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "LT", value: until } as const,
];

function interventionsIn(pumps: BombaJson[], from: string, until: string): Intervention[] {
  const inside = (at = "") => Date.parse(at) >= Date.parse(from) && Date.parse(at) < Date.parse(until);
  const found = pumps.flatMap(({ intervencoes = [] }) =>
    intervencoes
      .filter(({ data }) => inside(data))
      .flatMap(({ data, leituras = [] }) =>
        leituras.map(({ numeroBico = 0, encerranteAntes, encerranteDepois }) => ({
          numBico: numeroBico,
          at: data!,
          before: Number(encerranteAntes ?? 0),
          after: Number(encerranteDepois ?? 0),
        })),
      ),
  );
  return found.toSorted((a, b) => Date.parse(a.at) - Date.parse(b.at));
}

/** Splits fill-ups into runs of the same fuel. Those from before the nozzle was registered name none. */
function runsOf(list: readonly AbastecimentoJson[]): AbastecimentoJson[][] {
  const runs: AbastecimentoJson[][] = [];
  let fuel = "";
  for (const fillUp of list) {
    const { produtoId = "" } = fillUp;
    if (!runs.length || (fuel && produtoId && produtoId !== fuel)) runs.push([]);
    runs.at(-1)!.push(fillUp);
    fuel = produtoId || (runs.at(-1)!.length > 1 ? fuel : "");
  }
  return runs;
}

/** The readings of a nozzle, one for each fuel that it had. */
function readFuels(
  numBico: number,
  list: readonly AbastecimentoJson[],
  start: number | undefined,
  interventions: readonly Intervention[],
): FuelReading[] {
  const runs = runsOf(list);
  if (!runs.length) return [readNozzle(numBico, [], start, interventions)];
  const begin = runs.map(([first]) => Date.parse(first!.dataHora ?? ""));
  let before = start;
  return runs.map((run, index) => {
    const own = interventions.filter(({ at }) => {
      const time = Date.parse(at);
      return (index === 0 || time > begin[index]!) && (index === runs.length - 1 || time <= begin[index + 1]!);
    });
    const reading = readNozzle(numBico, run, before, own);
    before = reading.final;
    const { produtoId, produtoNome } = run.findLast((fillUp) => fillUp.produtoId) ?? run.at(-1)!;
    return { ...reading, produtoId, produtoNome, numTanque: run.findLast(({ numTanque }) => numTanque)?.numTanque };
  });
}

/** The readings of several nozzles from one moment until just before another. */
export function readNozzles(context: Context, numbers: readonly number[], from: string, until: string): FuelReading[] {
  const byNozzle = Map.groupBy(
    fillUps(context).iterate({ conditions: between(from, until), orderBy: [{ fieldName: "dataHora" }] }),
    ({ numBico }) => numBico ?? 0,
  );
  const pumps = context.records(BombaSchema).list();
  const interventions = interventionsIn(pumps, from, until);
  const all = [...new Set([...numbers, ...byNozzle.keys()])].sort((a, b) => a - b);
  return all.flatMap((numBico) =>
    readFuels(numBico, byNozzle.get(numBico) ?? [], readingAt(context, pumps, numBico, from), interventions),
  );
}

/** Nozzles whose totalisers were set in a period, as their pumps say since a moment. */
const nozzlesSet = (context: Context, from: string, until: string, since: string): number[] =>
  context
    .records(BombaSchema)
    .list()
    .filter(({ updatedAt = "" }) => Date.parse(updatedAt) >= Date.parse(since))
    .flatMap((pump) => interventionsIn([pump], from, until).map(({ numBico }) => numBico));

/** Nozzles whose fill-ups or interventions of an earlier period were reported or corrected after a moment. */
export const nozzlesChanged = (context: Context, from: string, until: string, since: string): Set<number> =>
  new Set([
    ...nozzlesSet(context, from, until, since),
    ...fillUps(context)
      .list({
        conditions: [
          ...between(from, until),
          { fieldName: "updatedAt", fieldType: "DATE_TIME", operator: "GTE", value: since },
        ],
      })
      .map(({ numBico }) => numBico ?? 0),
  ]);

/** The reading of a nozzle at a moment, calculated from earlier fill-ups, and from what it was set to since. */
function readingAt(context: Context, pumps: BombaJson[], numBico: number, at: string): number | undefined {
  const before = { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "LT", value: at } as const;
  const last = fillUps(context).first({
    match: { numBico },
    conditions: [before, { fieldName: "encerranteFinal", operator: "GT", value: "0" }],
    orderBy: [{ fieldName: "dataHora", direction: "DESC" }],
  });
  if (!last) return undefined;
  const since = { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "GT", value: last.dataHora! } as const;
  const unread = fillUps(context)
    .list({ match: { numBico }, conditions: [since, before], limit: 0 })
    .filter((fillUp) => !hasReadings(fillUp));
  return interventionsIn(pumps, startOf(dayOf(last.dataHora!)), at)
    .filter((one) => one.numBico === numBico)
    .reduce(
      (reading, one) => (isStillToSet(reading, one) ? litres3(wasSet(reading, one)) : reading),
      litres3(Number(last.encerranteFinal) + litresOf(unread)),
    );
}

const time = (at = "") =>
  new Date(at).toLocaleString("pt-BR", {
    timeZone: "America/Sao_Paulo",
    day: "2-digit",
    month: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
  });

export const jumpWarnings = ({ numBico, saltos }: Reading): string[] =>
  saltos.map(({ dataHora, litros, encerranteFinalAnterior, encerranteInicial }) => {
    const jump = `Bico ${numBico}: o encerrante foi de ${formataNumero(encerranteFinalAnterior, 3)} a ${formataNumero(encerranteInicial, 3)}`;
    return litros
      ? `${jump} sem abastecimento (${formataNumero(litros, 3)} L), antes de ${time(dataHora)}.`
      : `${jump} antes de ${time(dataHora)}. Se a bomba foi trocada, registre a intervenção em Posto › Bombas.`;
  });
