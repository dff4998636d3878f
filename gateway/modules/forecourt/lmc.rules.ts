/** The fuel book (LMC): a sheet for each fuel and day. All sums are calculated here, at each save. */
import { isDeepStrictEqual } from "node:util";
import { AbastecimentoSchema, type AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import type { BicoJson } from "#schema/bico/bico_pb.js";
import { LmcSchema, LmcService, type LmcEntradaJson, type LmcJson } from "#schema/lmc/lmc_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TanqueSchema, type TanqueJson } from "#schema/tanque/tanque_pb.js";
import { formataNumero } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { itemSemEstoque } from "../../../src/modules/nfe/shared/codes.ts";
import { stockQuantity } from "../../../src/modules/nfe/shared/unitCost.ts";
import { lossWarnings } from "../../../src/modules/forecourt/shared/losses.ts";
import { litres3 } from "../../../src/modules/forecourt/shared/fuel.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { readMessage } from "../../core/protoJson.ts";
import { followRecords } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { leftOf } from "../nfe/shared/returns.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { soldByHand } from "./byHand.ts";
import { fillUps, within } from "./fillUps.ts";
import { jumpWarnings, nozzlesChanged, readNozzles } from "./readings.ts";
import { settled, sum } from "./sheet.ts";
import { demandFuel, nozzles } from "./shared/fuels.ts";
import { firstMeasurement, lastMeasurement } from "./shared/measurements.ts";

const sheets = (context: Context) => context.records(LmcSchema);
const savedAt = ({ fields, updatedAt }: LmcJson): string => fields?.updatedAt ?? updatedAt ?? "";

function demandDay(data: string, what: string): Day {
  const isDay = /^\d{4}-\d{2}-\d{2}$/.test(data) && dayOf(startOf(data)) === data;
  if (!isDay) throw invalid(`Escolha o dia ${what}.`, "data");
  if (data > today()) throw invalid("Este dia ainda não chegou.", "data");
  return data;
}

/** What a fiscal note brings of a fuel, as a sheet has it; nothing if it brings none, or stands on another day's sheet. */
function deliveryOf(
  context: Context,
  note: NfeJson,
  { data = "", produtoId }: LmcJson,
  tank: number,
): LmcEntradaJson | undefined {
  const items = (note.produtos ?? []).filter(
    (item) => item.produtoId === produtoId && !itemSemEstoque(item, note.naturezaOperacao),
  );
  if (!items.length) return undefined;
  // What was billed and never came goes back by a note.
  const left = leftOf(context, note);
  const volumeRecebido = sum(items.map((item) => stockQuantity({ ...item, quantidade: left.get(item.id!) })));
  const dataNf = note.dataHoraEmissao ? dayOf(note.dataHoraEmissao) : data;
  const entry = { numeroNf: String(note.numero ?? ""), dataNf, numeroTanque: tank, volumeRecebido, nfeId: note.id };
  const since = { fieldName: "data", operator: "GTE", value: dataNf } as const;
  const isElsewhere = () =>
    sheets(context)
      .list({ match: { produtoId }, conditions: [since] })
      .some((sheet) => sheet.data !== data && sheet.entradas?.some((other) => isSameDelivery(other, entry)));
  return volumeRecebido && !isElsewhere() ? entry : undefined;
}

/** People type the number of a note that comes into the system later. */
const isSameDelivery = (one: LmcEntradaJson, other: LmcEntradaJson): boolean =>
  one.nfeId ? one.nfeId === other.nfeId : Boolean(one.numeroNf) && Number(one.numeroNf) === Number(other.numeroNf);

/** Deliveries of fuel: those on fiscal notes accepted on the day, or on the rest of it. */
function receiptsOf(
  context: Context,
  data: Day,
  produtoId: string,
  tank: number,
  after = startOf(data),
): LmcEntradaJson[] {
  const notes = context.records(NfeSchema).iterate({
    match: { tipo: "nfeentrada", situacao: "ACEITA" },
    conditions: [
      { fieldName: "entradaDataHoraAceiteRejeicao", fieldType: "DATE_TIME", operator: "GTE", value: after },
      { fieldName: "entradaDataHoraAceiteRejeicao", fieldType: "DATE", operator: "LTE", value: data },
    ],
  });
  return [...notes].flatMap((note) => deliveryOf(context, note, { data, produtoId }, tank) ?? []);
}

/** Longest time from a note's issue until its fuel is in the tank. */
const ON_THE_ROAD = 3;

/** The office accepts a note days before or after its fuel came: what a tank has gained by as much stands on the day on which it came. */
function withOthersDelivery(context: Context, sheet: LmcJson): LmcJson {
  const { data = "", tanques = [] } = sheet;
  if (sheet.semMedicao || !(Number(sheet.perdaSobra) > 0)) return sheet;
  const issued = { fieldName: "dataHoraEmissao", fieldType: "DATE" } as const;
  const notes = context.records(NfeSchema).list({
    match: { tipo: "nfeentrada", situacao: ["PENDENTE", "ACEITA"] },
    conditions: [
      { ...issued, operator: "GTE", value: addDays(data, -ON_THE_ROAD) },
      { ...issued, operator: "LTE", value: data },
    ],
  });
  return notes.reduce((next, note) => {
    if (next.entradas?.some(({ nfeId }) => nfeId === note.id)) return next;
    const entry = deliveryOf(context, note, sheet, tanques[0]?.numero ?? 0);
    const gain = Number(next.perdaSobra);
    return entry && Math.abs(gain - Number(entry.volumeRecebido)) < gain / 2
      ? settled({ ...next, entradas: [...(next.entradas ?? []), entry] })
      : next;
  }, sheet);
}

/** A note may be accepted while its fuel is still on the road: it waits for the sheet of the day on which a tank gains it. */
function withoutComingDelivery(sheet: LmcJson): LmcJson {
  if (sheet.semMedicao) return sheet;
  return (sheet.entradas ?? []).reduce((next, entry) => {
    const loss = -Number(next.perdaSobra);
    return entry.nfeId && loss > 0 && Math.abs(loss - Number(entry.volumeRecebido)) < loss / 2
      ? settled({ ...next, entradas: next.entradas!.filter((one) => one !== entry) })
      : next;
  }, sheet);
}

/** Litres that left a tank. Fuel of a test goes back into it. Where no program reads a nozzle, its sales tell. */
function gone(context: Context, numero: number, from: number, until: number): number {
  const given = fillUps(context).list({
    match: { numTanque: String(numero) },
    conditions: within("dataHora", from, until),
  });
  const unread = nozzles(context).filter(
    (bico) => Number(bico.numTanque) === numero && !given.some(({ numBico }) => numBico === bico.numero),
  );
  const byHand = unread.length
    ? soldByHand(context, new Date(from).toISOString(), new Date(until + 1).toISOString())
    : [];
  return sum([
    ...given.filter(({ situacao }) => situacao !== "SITUACAO_AFERIDO").map(({ volume }) => volume),
    ...byHand.filter(({ numBico }) => unread.some((bico) => bico.numero === numBico)).map(({ litros }) => litros),
  ]);
}

/** What a tank held at the end of a day, by its last measurement and what its nozzles have given since. */
function levelAt(context: Context, numero: number, day: Day): number | undefined {
  const [from, end] = [startOf(day), Date.parse(startOf(addDays(day, 1))) - 1];
  const measured = lastMeasurement(context, numero, new Date(end).toISOString(), from);
  if (!measured) return undefined;
  return litres3(Number(measured.volume ?? 0) - gone(context, numero, Date.parse(measured.dataHora!) + 1, end));
}

/** What a tank held when a day began, by the day's first measurement and what its nozzles had given before that. */
function levelBefore(context: Context, numero: number, day: Day): number | undefined {
  const from = startOf(day);
  const measured = firstMeasurement(context, numero, from, startOf(addDays(day, 1)));
  if (!measured) return undefined;
  const given = gone(context, numero, Date.parse(from), Date.parse(measured.dataHora!));
  return litres3(Number(measured.volume ?? 0) + given);
}

/** A tank that was measured for the first time after the day's first delivery did not hold that before. */
function withoutEarlyDelivery(context: Context, sheet: LmcJson): LmcJson {
  const { data = "", produtoId = "", tanques = [], perdaSobra, semMedicao } = sheet;
  if (semMedicao || !sheet.entradas?.length) return sheet;
  const [from, until] = [startOf(data), startOf(addDays(data, 1))];
  const first = tanques
    .map(({ numero }) => firstMeasurement(context, numero!, from, until)!.dataHora!)
    .toSorted()
    .at(-1);
  const late = receiptsOf(context, data, produtoId, 0, first).map(({ volumeRecebido }) => volumeRecebido);
  const early = litres3(Number(sheet.totalRecebido) - sum(late));
  // It can't have been in there either where the tank holds less than that in the evening.
  const isIn = early <= Number(sheet.estoqueAbertura);
  if (!isIn || Math.abs(Number(perdaSobra) + early) >= Math.abs(Number(perdaSobra))) return sheet;
  return settled({
    ...sheet,
    tanques: tanques.map((tank, index) =>
      index ? tank : { ...tank, abertura: litres3(Number(tank.abertura) - early) },
    ),
    estoqueAbertura: litres3(Number(sheet.estoqueAbertura) - early),
  });
}

/** A tank that was measured before the day's last delivery holds that as well. */
function withLateDelivery(context: Context, sheet: LmcJson): LmcJson {
  const { data = "", produtoId = "", tanques = [], perdaSobra, semMedicao } = sheet;
  if (semMedicao || !sheet.entradas?.length) return sheet;
  const end = new Date(Date.parse(startOf(addDays(data, 1))) - 1).toISOString();
  const [first] = tanques.map(({ numero }) => lastMeasurement(context, numero!, end)!.dataHora!).toSorted();
  const late = sum(receiptsOf(context, data, produtoId, 0, first).map(({ volumeRecebido }) => volumeRecebido));
  // The note may have been accepted only after its fuel was measured.
  if (Math.abs(Number(perdaSobra) + late) >= Math.abs(Number(perdaSobra))) return sheet;
  // Or before it came, as the next morning shows.
  const morning = tanques.map(({ numero }) => levelBefore(context, numero!, addDays(data, 1)));
  const isKnown = morning.every((level) => level !== undefined);
  if (isKnown && Math.abs(sum(morning) - Number(sheet.estoqueFechamento)) < late / 2) return sheet;
  return settled({
    ...sheet,
    tanques: tanques.map((tank, index) =>
      index ? tank : { ...tank, conciliacao: litres3(Number(tank.conciliacao) + late) },
    ),
    estoqueFechamento: litres3(Number(sheet.estoqueFechamento) + late),
  });
}

/** What a sheet hands on to the next day: what was measured, else what there has to be. */
const leftOn = ({ semMedicao, estoqueFechamento, estoqueEscritural }: LmcJson): number =>
  Number((semMedicao ? estoqueEscritural : estoqueFechamento) ?? 0);

/**
 * Tanks and nozzles with the fuel that they gave on a day, and all fuels of it. The register may name another one since. Some pumps name one tank for
 * all nozzles: as long as it gave its own fuel too, the register holds.
 */
function fuelsOn(context: Context, day: Day) {
  const given = fillUps(context).list({
    conditions: within("dataHora", Date.parse(startOf(day)), Date.parse(startOf(addDays(day, 1))) - 1),
    orderBy: [{ fieldName: "dataHora" }],
  });
  const then = <T extends { produtoId?: string }>(place: T, isFrom: (one: AbastecimentoJson) => boolean): T => {
    const fuels = given.filter(isFrom).flatMap(({ produtoId }) => produtoId || []);
    return fuels.includes(place.produtoId!) ? place : { ...place, produtoId: fuels.at(-1) ?? place.produtoId };
  };
  const tanks = context.records(TanqueSchema).list({ orderBy: [{ fieldName: "numero" }] });
  const places = {
    tanks: tanks.map((tank) => then(tank, ({ numTanque }) => Number(numTanque) === tank.numero)),
    nozzles: nozzles(context).map((nozzle) => then(nozzle, ({ numBico }) => numBico === nozzle.numero)),
  };
  const all = [...places.tanks, ...places.nozzles, ...given].flatMap(({ produtoId }) => produtoId || []);
  return { ...places, all: new Set(all) };
}

function fill(context: Context, data: Day, produtoId: string): { lmc: LmcJson; avisos: string[] } {
  const fuel = demandFuel(context, produtoId);
  const [from, until] = [startOf(data), startOf(addDays(data, 1))];
  const fuels = fuelsOn(context, data);
  const [tanks, own] = [fuels.tanks, fuels.nozzles].map((list) =>
    list.filter((one) => one.produtoId === produtoId),
  ) as [TanqueJson[], BicoJson[]];
  const avisos: string[] = [];
  const name = fuel.nome!;
  if (!tanks.length) avisos.push(`${name}: nenhum tanque cadastrado.`);

  const yesterday = sheets(context).first({ match: { produtoId, data: addDays(data, -1) } });
  const isKnown = yesterday && leftOn(yesterday) > 0;
  const levels = tanks.map(({ numero = 0 }) => {
    const handedOn = levelAt(context, numero, addDays(data, -1));
    return {
      numero,
      handedOn,
      opening: handedOn ?? (isKnown ? undefined : levelBefore(context, numero, data)),
      closing: levelAt(context, numero, data),
    };
  });
  const isFirst = !isKnown && levels.every(({ handedOn }) => handedOn === undefined);
  const estoqueAbertura = isKnown ? leftOn(yesterday) : sum(levels.map(({ opening }) => opening));
  for (const { numero, opening, closing } of levels) {
    if (closing === undefined) avisos.push(`${name}: o tanque ${numero} não foi medido no dia.`);
    if (opening === undefined && !isKnown) avisos.push(`${name}: o tanque ${numero} não tem medição de abertura.`);
  }

  // Use the fuel that the nozzles gave on that day, not their present one.
  const readings = readNozzles(
    context,
    own.map(({ numero }) => numero!),
    from,
    until,
  ).filter((reading) =>
    reading.produtoId ? reading.produtoId === produtoId : own.some(({ numero }) => numero === reading.numBico),
  );
  avisos.push(...readings.flatMap(jumpWarnings));
  const byHand = soldByHand(context, from, until).filter((sold) => sold.produtoId === produtoId);
  const entradas = receiptsOf(context, data, produtoId, tanks[0]?.numero ?? 0);
  if (entradas.length && tanks.length > 1) avisos.push(`${name}: confira em que tanque cada nota foi descarregada.`);
  const lmc = settled({
    data,
    produtoId,
    produtoNome: name,
    entradas,
    estoqueAbertura,
    tanques: levels.map(({ numero, opening, closing }) => ({
      numero,
      abertura: opening,
      conciliacao: closing,
    })),
    vendas: readings.map(({ numBico, numTanque, inicial, final, litros, afericao, virada }) => {
      // Without an agent people type the readings, which begin with those of the day before and go on by what was sold.
      const isRead = litros !== 0 || inicial !== final;
      const before = Number(yesterday?.vendas?.find(({ numeroBico }) => numeroBico === numBico)?.fechamento) || inicial;
      const sold = sum(byHand.filter((one) => one.numBico === numBico).map((one) => one.litros));
      return {
        numeroBico: numBico,
        numeroTanque: Number(numTanque || own.find(({ numero }) => numero === numBico)?.numTanque) || 0,
        abertura: isRead ? inicial : before,
        fechamento: isRead ? final : litres3(before + sold),
        afericao,
        viradaEncerrante: virada,
      };
    }),
    vendasDiaValor: fromCents(
      [...readings.map(({ valor }) => toCents(valor)), ...byHand.map(({ cents }) => cents)].reduce((a, b) => a + b, 0),
    ),
    estoqueFechamento: sum(levels.map(({ closing }) => closing)),
    semMedicao: !levels.length || levels.some(({ closing }) => closing === undefined),
  });
  // If one tank was not measured, the whole stock counts as unmeasured.
  const whole =
    lmc.semMedicao || levels.some(({ closing }) => closing === undefined)
      ? settled({ ...lmc, estoqueFechamento: 0, semMedicao: true })
      : withOthersDelivery(
          context,
          withoutComingDelivery(withLateDelivery(context, isFirst ? withoutEarlyDelivery(context, lmc) : lmc)),
        );
  const coming = (lmc.entradas ?? []).filter((entry) => !whole.entradas?.some(({ nfeId }) => nfeId === entry.nfeId));
  for (const { numeroNf } of coming)
    avisos.push(
      `${name}: a nota ${numeroNf} foi aceita antes da descarga, e entra na folha do dia em que o tanque a receber`,
    );
  avisos.push(...lossWarnings(whole));
  return { lmc: whole, avisos };
}

rule(LmcService.method.preenche, ({ data = "", produtoId = "" }, context) =>
  fill(context, demandDay(data, "da folha"), produtoId),
);

// --- Saving

function complete(context: Context, sheet: LmcJson, stored?: LmcJson): LmcJson {
  const { nome, custoMedio, precoCusto } = demandFuel(context, sheet.produtoId);
  return settled({
    ...sheet,
    data: demandDay(sheet.data ?? "", "da folha"),
    produtoNome: nome,
    custoLitro: stored?.custoLitro || custoMedio || precoCusto,
  });
}

/** The sheet's number; that of a deleted sheet of the same day is used again. */
function placeOf(context: Context, { produtoId, data }: LmcJson): number {
  const free = sheets(context)
    .hidden({ match: { produtoId, data } })
    .map(({ data: { numero = 0 } }) => numero)
    .find((numero) => numero && !sheets(context).exists({ match: { produtoId, numero } }));
  return free ?? sheets(context).nextNumber("numero", { produtoId });
}

const make = (context: Context, sheet: LmcJson): LmcJson =>
  sheets(context).create({ ...complete(context, sheet), numero: placeOf(context, sheet) });

const isSame = (one: LmcJson, other: LmcJson): boolean =>
  isDeepStrictEqual(readMessage(LmcSchema, one), readMessage(LmcSchema, other));

const readingOf = ({ vendas = [] }: LmcJson, nozzle = 0): number =>
  Number(vendas.find(({ numeroBico }) => numeroBico === nozzle)?.fechamento ?? 0);

/** Copies what a sheet hands on to the next day's one, unless an opening stock was typed there. */
function carryOn(context: Context, before: LmcJson, sheet: LmcJson): void {
  const next = sheets(context).first({ match: { produtoId: sheet.produtoId, data: addDays(sheet.data!, 1) } });
  if (!next) return;
  const follows = leftOn(sheet) > 0 && Number(next.estoqueAbertura ?? 0) === leftOn(before);
  const moved = settled({
    ...next,
    estoqueAbertura: follows ? leftOn(sheet) : next.estoqueAbertura,
    vendas: next.vendas?.map((line) => {
      const [was, is] = [readingOf(before, line.numeroBico), readingOf(sheet, line.numeroBico)];
      if (!was || !is || was === is || line.abertura !== was) return line;
      return { ...line, abertura: is, fechamento: line.fechamento === was ? is : line.fechamento };
    }),
  });
  if (isSame(moved, next)) return;
  sheets(context).update(next.id!, moved);
  carryOn(context, next, moved);
}

/**
 * The deliveries of a sheet, without the litres of notes that bring none of its fuel any more, since their acceptance was undone or they were for
 * another one. They count again with the note.
 */
function stillBrought(context: Context, { entradas = [], produtoId }: LmcJson, now: LmcJson): LmcEntradaJson[] {
  return entradas.map((entry) => {
    const note = entry.nfeId ? context.records(NfeSchema).find(entry.nfeId) : undefined;
    if (!note) return entry;
    const told = now.entradas?.find(({ nfeId }) => nfeId === note.id);
    if (note.situacao !== "ACEITA" || !note.produtos?.some((item) => item.produtoId === produtoId))
      return told ?? { ...entry, volumeRecebido: 0 };
    return Number(entry.volumeRecebido) ? entry : (told ?? entry);
  });
}

/**
 * Updates a sheet with data that pumps, gauges and notes have reported since. Typed values stay: deliveries, remarks, a
 * closing stock that differs from the gauges, and readings of nozzles without new data.
 */
function refreshed(context: Context, sheet: LmcJson, now: LmcJson): LmcJson {
  const { data = "" } = sheet;
  const heard = nozzlesChanged(context, startOf(data), startOf(addDays(data, 1)), savedAt(sheet));
  const lines = (list: LmcJson["vendas"], isWanted: (nozzle: number) => boolean) =>
    list?.filter(({ numeroBico = 0 }) => isWanted(numeroBico)) ?? [];
  const isOnSheet = (nozzle: number) => lines(sheet.vendas, (one) => one === nozzle).length > 0;
  const isNew = (nozzle: number) => heard.has(nozzle) || !isOnSheet(nozzle);
  const isGone = (nozzle: number) => !lines(now.vendas, (one) => one === nozzle).length;
  const vendas = [
    ...lines(sheet.vendas, (nozzle) => !isNew(nozzle) || isGone(nozzle)),
    ...lines(now.vendas, isNew),
  ].toSorted((a, b) => a.numeroBico! - b.numeroBico!);

  // Leave deliveries that somebody removed, or moved to another day's sheet.
  const settledNotes = new Set(
    [
      sheet,
      ...sheets(context)
        .versions(sheet.id!)
        .map((version) => version.data as LmcJson),
    ].flatMap(({ entradas = [] }) => entradas.map(({ nfeId }) => nfeId)),
  );
  const received = now.entradas?.filter(
    (entry) => !settledNotes.has(entry.nfeId) && !sheet.entradas?.some((known) => isSameDelivery(known, entry)),
  );
  const gauged = sum((sheet.tanques ?? []).map(({ conciliacao }) => conciliacao));
  const isGauged =
    !now.semMedicao && (sheet.semMedicao || litres3(gauged - Number(sheet.estoqueFechamento ?? 0)) === 0);
  return settled({
    ...sheet,
    vendas,
    entradas: [...stillBrought(context, sheet, now), ...(received ?? [])],
    ...(heard.size && { vendasDiaValor: now.vendasDiaValor }),
    ...(isGauged && { tanques: now.tanques, estoqueFechamento: now.estoqueFechamento, semMedicao: false }),
  });
}

/** Closes a day again: answers its sheet, with warnings where it differs from the pumps. */
function closeAgain(context: Context, known: LmcJson): { lmc: LmcJson; avisos: string[] } {
  const { lmc: now } = fill(context, known.data!, known.produtoId!);
  const next = refreshed(context, known, now);
  const isOther = !isSame(next, known) && context.can("posto.lmc.altera");
  const lmc = isOther ? sheets(context).update(known.id!, next) : known;
  if (isOther) carryOn(context, known, lmc);
  const [here, there] = [Number(lmc.vendasDiaQtde ?? 0), Number(now.vendasDiaQtde ?? 0)];
  const [from, until] = [startOf(known.data!), startOf(addDays(known.data!, 1))].map(Date.parse) as [number, number];
  const isRead = fillUps(context).exists({
    match: { produtoId: known.produtoId },
    conditions: within("dataHora", from, until - 1),
  });
  const differs = isRead && there > 0 && litres3(here - there) !== 0;
  return {
    lmc,
    avisos: [
      ...(differs
        ? [
            `${lmc.produtoNome}: a folha nº ${lmc.numero} tem ${formataNumero(here, 3)} L vendidos, e as bombas deram ${formataNumero(there, 3)} L`,
          ]
        : []),
      ...lossWarnings(lmc),
    ],
  };
}

const lateReport = defineEvent({
  key: "posto.lmc.abastecimento_atrasado",
  name: "Abastecimentos que chegaram depois da folha do LMC",
  description: "Uma bomba informou o que deu em um dia que já tem folha",
  group: "vendas",
  permission: "posto.lmc.altera",
  hasGroups: true,
});

/** Notifies the keeper of the book of the first late fill-up for a day whose sheet exists already. */
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== AbastecimentoSchema.typeName || action !== "CREATE") return;
  const context = new Context(store, { orgId: org });
  const { dataHora = "", produtoId, numBico } = fillUps(context).get(id);
  const data = dayOf(dataHora);
  const sheet = produtoId && data < today() && sheets(context).first({ match: { produtoId, data } });
  if (!sheet) return;
  const later = [
    { fieldName: "dataHora", fieldType: "DATE", value: data },
    { fieldName: "createdAt", fieldType: "DATE_TIME", operator: "GT", value: savedAt(sheet) },
  ] as const;
  if (fillUps(context).count({ match: { produtoId }, conditions: [...later] }) > 1) return;
  notify(context, {
    event: lateReport,
    title: `LMC de ${dayText(data)}: chegaram abastecimentos depois da folha`,
    body: `O bico ${numBico} informou ${sheet.produtoNome} que a folha nº ${sheet.numero} não tem. Feche o dia de novo para trazer o que falta.`,
    actionUrl: "/posto/lmc",
    tag: `posto.lmc.${sheet.id}`,
  });
});

rule(LmcService.method.create, ({ lmc = {} }, context) =>
  context.transaction(() => ({ lmc: make(context, { ...lmc, id: undefined }) })),
);

rule(LmcService.method.update, (request, context, generic) =>
  context.transaction(() => {
    const stored = sheets(context).get(request.id || request.lmc?.id || "");
    const { lmc = {} } = generic(request);
    // Fuel and day of a sheet cannot change, since its number depends on them.
    if (lmc.produtoId !== stored.produtoId || lmc.data !== stored.data)
      throw invalid("O dia e o combustível de uma folha gravada não mudam. Exclua a folha e faça outra.", "lmc.data");
    const kept = sheets(context).update(lmc.id!, complete(context, lmc, stored), { version: false });
    carryOn(context, stored, kept);
    return { lmc: kept };
  }),
);

rule(LmcService.method.list, (request, _, generic) => {
  const { filter = {} } = request;
  return generic({
    ...request,
    filter: {
      ...filter,
      orderBy: filter.orderBy?.length
        ? filter.orderBy
        : [{ fieldName: "data", direction: "DESC" }, { fieldName: "produtoNome" }],
    },
  });
});

/** Names the days without a sheet between a fuel's last one and this day: made later, theirs would have later numbers. */
function forgottenDays(context: Context, produtoId: string, day: Day): string[] {
  const last = sheets(context).first({
    match: { produtoId },
    conditions: [{ fieldName: "data", operator: "LT", value: day }],
    orderBy: [{ fieldName: "data", direction: "DESC" }],
  });
  const [first, until] = [addDays(last?.data ?? addDays(day, -1), 1), addDays(day, -1)];
  if (first > until) return [];
  const days = first === until ? `a folha de ${dayText(first)}` : `as folhas de ${dayText(first)} a ${dayText(until)}`;
  return [`${last!.produtoNome}: ${first === until ? "falta" : "faltam"} ${days}. Feche também esses dias`];
}

/** Brings notes that were accepted on a day to the earlier sheets whose tanks had gained their fuel, and says so. */
function placeLateNotes(context: Context, day: Day, produtoId: string): string[] {
  return receiptsOf(context, day, produtoId, 0).flatMap(({ nfeId, numeroNf, dataNf = day }) => {
    const gained = sheets(context).list({
      match: { produtoId },
      conditions: [
        { fieldName: "data", operator: "GTE", value: dataNf },
        { fieldName: "data", operator: "LT", value: day },
        { fieldName: "perdaSobra", operator: "GT", value: "0" },
      ],
      orderBy: [{ fieldName: "data" }],
    });
    for (const sheet of gained) {
      const { lmc } = closeAgain(context, sheet);
      if (lmc.entradas?.some((entry) => entry.nfeId === nfeId))
        return `${lmc.produtoNome}: a nota ${numeroNf} está na folha de ${dayText(lmc.data!)}, o dia em que foi descarregada`;
    }
    return [];
  });
}

rule(LmcService.method.fechaDia, ({ data = "" }, context) => {
  const day = demandDay(data, "a fechar");
  if (day === today())
    throw invalid("O dia de hoje ainda não terminou. Feche-o amanhã; a prévia está em Posto › Tanques do dia.", "data");
  return context.transaction(() => {
    const avisos: string[] = [];
    // Skip fuels that are no longer sold, so that they do not block the others.
    const inUse = [...fuelsOn(context, day).all].filter((produtoId) => {
      if (context.records(ProdutoSchema).find(produtoId)) return true;
      const [deleted] = context.records(ProdutoSchema).hidden({ match: { id: produtoId } });
      avisos.push(
        `${deleted?.data.nome ?? "Combustível"}: o produto não está mais no cadastro, e a folha não foi feita`,
      );
      return false;
    });
    const lmcs = inUse.map((produtoId) => {
      avisos.push(...placeLateNotes(context, day, produtoId));
      const known = sheets(context).first({ match: { produtoId, data: day } });
      const { lmc, avisos: told } = known ? closeAgain(context, known) : fill(context, day, produtoId);
      avisos.push(...forgottenDays(context, produtoId, day), ...told);
      return known ? lmc : make(context, lmc);
    });
    if (!lmcs.length) avisos.push(`Nenhuma folha foi feita para ${dayText(day)}: cadastre os tanques e os bicos`);
    return { lmcs: lmcs.toSorted((a, b) => a.produtoNome!.localeCompare(b.produtoNome!, "pt-BR")), avisos };
  });
});

/** More sheets make a paper that no browser shows; cut off without a word, the book would end in the middle. */
const MOST_PRINTED = 400;

rule(LmcService.method.report, async ({ listRequest = {}, tipoRelatorio = "" }, context) => {
  const { filter = {}, ids = [] } = listRequest;
  const found = sheets(context).list({
    ...filter,
    ids,
    limit: filter.limit || MOST_PRINTED + 1,
    orderBy: [{ fieldName: "data" }, { fieldName: "produtoNome" }],
  });
  if (found.length > MOST_PRINTED)
    throw invalid(
      `São mais de ${MOST_PRINTED} folhas: imprima até ${dayText(addDays(found.at(-1)!.data!, -1))}, e depois o resto.`,
    );
  if (!found.length) throw invalid("Não há folhas para imprimir.");
  const folhas = found.map((sheet, index) => ({
    ...sheet,
    dia: dayText(sheet.data!),
    segue: index < found.length - 1,
    entradas: sheet.entradas?.map((entry) => ({ ...entry, dia: entry.dataNf ? dayText(entry.dataNf) : "" })),
    medido: sheet.semMedicao ? "" : formataNumero(sheet.estoqueFechamento, 3),
    diferenca: sheet.semMedicao ? "" : formataNumero(sheet.perdaSobra, 3),
  }));
  return { response: await reportAnswer(context, { modulo: "lmc_impressao", name: tipoRelatorio, data: { folhas } }) };
});
