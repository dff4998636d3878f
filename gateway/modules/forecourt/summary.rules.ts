import { AbastecimentoService } from "#schema/abastecimento/abastecimento_pb.js";
import type { BicoJson } from "#schema/bico/bico_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { litres3 } from "../../../src/modules/forecourt/shared/fuel.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { agentOf } from "./agent.ts";
import { soldByHand, type SoldByHand } from "./byHand.ts";
import { fillUps } from "./fillUps.ts";
import { jumpWarnings, readNozzles, type FuelReading } from "./readings.ts";
import { nozzles } from "./shared/fuels.ts";

/**
 * 366 days, so a period that spans a whole leap year still passes the limit.
 */
const YEAR = 366 * 86_400_000;

/** Lines of the summary by nozzle; the register adds those that sold nothing. */
function linesOf(
  readings: readonly FuelReading[],
  byHand: readonly SoldByHand[],
  registered: ReadonlyMap<number, BicoJson>,
): { reading: FuelReading; own?: SoldByHand }[] {
  // A nozzle can have several readings, and its lines are built from them as a group. Hand sales
  // for a number absent from the readings would get no line, so the caller asks for readings of
  // those numbers too.
  return [...Map.groupBy(readings, ({ numBico }) => numBico)].flatMap(([numBico, given]) => {
    const sold = byHand.filter((one) => one.numBico === numBico);
    // Silent means that none of the nozzle's readings names a product.
    const isSilent = !given.some(({ produtoNome }) => produtoNome);
    const { produtoId, produtoNome } = registered.get(numBico) ?? {};
    // A silent nozzle without hand sales gets one line, with its product taken from the register,
    // or undefined if it isn't registered. With hand sales it gets none here, because those sales
    // supply the lines below.
    const lines = isSilent && !sold.length ? [{ ...given[0]!, produtoId, produtoNome }] : isSilent ? [] : given;
    const others = sold.filter((one) => !lines.some((line) => line.produtoId === one.produtoId));
    const last = given.at(-1)!;
    // Keeps the counter's litres from being repeated on extra lines. If a silent nozzle went from
    // 100 to 150 and two products were sold by hand, the first line keeps 100 to 150 with 50
    // litres, and the second stands at 150 with 0.
    const still = { inicial: last.final, litros: 0, vendidos: 0, afericao: 0, valor: 0, virada: 0, saltos: [] };
    return [
      ...lines.map((reading) => ({ reading, own: sold.find((one) => one.produtoId === reading.produtoId) })),
      ...others.map((own, index) => ({
        reading: {
          ...last,
          ...(!isSilent || index ? still : {}),
          produtoId: own.produtoId,
          produtoNome: own.produtoNome,
        },
        own,
      })),
    ];
  });
}

rule(AbastecimentoService.method.resumoPorBico, ({ dataHoraInicial = "", dataHoraFinal = "" }, context) => {
  const length = Date.parse(dataHoraFinal) - Date.parse(dataHoraInicial);
  // Written as a negation so that NaN from a missing or unreadable date is refused too; `length <=
  // 0` would let it through.
  if (!(length > 0)) throw invalid("Escolha um período que termine depois de começar.", "dataHoraFinal");
  if (length > YEAR) throw invalid("Escolha um período de até um ano.", "dataHoraFinal");
  const registered = new Map(nozzles(context).map((bico) => [bico.numero!, bico]));
  const byHand = soldByHand(context, dataHoraInicial, dataHoraFinal);
  const isRead = Boolean(agentOf(context)?.pareamentoId);
  // The Set joins both sources without duplicates, so a nozzle with hand sales still appears when
  // the register lacks it.
  const readings = readNozzles(
    context,
    [...new Set([...registered.keys(), ...byHand.map(({ numBico }) => numBico)])],
    dataHoraInicial,
    dataHoraFinal,
  );
  // The start is included and the end excluded, so back-to-back periods don't count the same
  // record twice.
  const waiting = fillUps(context).count({
    match: { situacao: ["SITUACAO_PENDENTE", "SITUACAO_EM_VENDA"] },
    conditions: [
      { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "GTE", value: dataHoraInicial },
      { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "LT", value: dataHoraFinal },
    ],
  });
  return {
    bicos: linesOf(readings, byHand, registered).map(({ reading, own = { litros: 0, cents: 0 } }) => {
      const { numBico, produtoId, produtoNome, inicial, final, litros, vendidos, afericao, valor, virada, saltos } =
        reading;
      // Counter sales and hand sales add up before the comparison: 30 + 10 gives 40 sold, and with
      // 50 on the counter and 5 in `afericao` the difference is 5.
      const sold = litres3(vendidos + own.litros);
      return {
        numBico,
        produtoId,
        produtoNome,
        encerranteInicial: inicial,
        encerranteFinal: final,
        litrosEncerrante: litros,
        litrosVendidos: sold,
        litrosAfericao: afericao,
        valorVendido: fromCents(toCents(valor) + own.cents),
        // Without a program that reads the pumps there is nothing to compare with.
        diferenca: isRead || litros ? litres3(litros - sold - afericao) : 0,
        saltos,
        viradaEncerrante: virada,
      };
    }),
    avisos: [
      ...(waiting
        ? [`${countText(waiting, "abastecimento ainda não foi vendido", "abastecimentos ainda não foram vendidos")}.`]
        : []),
      ...readings.flatMap(jumpWarnings),
    ],
  };
});
