import { AbastecimentoService } from "#schema/abastecimento/abastecimento_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { litres3 } from "../../../src/modules/forecourt/shared/fuel.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { fillUps } from "./fillUps.ts";
import { jumpWarnings, readNozzles } from "./readings.ts";
import { nozzles } from "./shared/fuels.ts";

const YEAR = 366 * 86_400_000;

/** Fuel that was sold by hand, and for which no pump has reported a fill-up. */
function soldByHand(context: Context, from: string, until: string): Map<number, { litros: number; cents: number }> {
  const sold = new Map<number, { litros: number; cents: number }>();
  const conditions = [
    { fieldName: "createdAt", fieldType: "DATE_TIME", operator: "GTE", value: from } as const,
    { fieldName: "createdAt", fieldType: "DATE_TIME", operator: "LT", value: until } as const,
  ];
  for (const { produtos = [] } of context
    .records(PedidoSchema)
    .iterate({ match: { situacao: "FECHADO" }, conditions })) {
    for (const line of produtos) {
      const number = Number(line.postoNumBico);
      if (!number || isPumped(line)) continue;
      const { litros, cents } = sold.get(number) ?? { litros: 0, cents: 0 };
      sold.set(number, { litros: litros + Number(line.quantidade), cents: cents + toCents(line.valorTotal) });
    }
  }
  return sold;
}

rule(AbastecimentoService.method.resumoPorBico, ({ dataHoraInicial = "", dataHoraFinal = "" }, context) => {
  const length = Date.parse(dataHoraFinal) - Date.parse(dataHoraInicial);
  if (!(length > 0)) throw invalid("Escolha um período que termine depois de começar.", "dataHoraFinal");
  if (length > YEAR) throw invalid("Escolha um período de até um ano.", "dataHoraFinal");
  const registered = new Map(nozzles(context).map((bico) => [bico.numero!, bico]));
  const byHand = soldByHand(context, dataHoraInicial, dataHoraFinal);
  const readings = readNozzles(
    context,
    [...new Set([...registered.keys(), ...byHand.keys()])],
    dataHoraInicial,
    dataHoraFinal,
  );
  const waiting = fillUps(context).count({
    match: { situacao: ["SITUACAO_PENDENTE", "SITUACAO_EM_VENDA"] },
    conditions: [
      { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "GTE", value: dataHoraInicial },
      { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "LT", value: dataHoraFinal },
    ],
  });
  return {
    bicos: readings.map(({ numBico, inicial, final, litros, vendidos, afericao, valor, virada, saltos }) => {
      const own = byHand.get(numBico) ?? { litros: 0, cents: 0 };
      const sold = litres3(vendidos + own.litros);
      return {
        numBico,
        produtoId: registered.get(numBico)?.produtoId,
        produtoNome: registered.get(numBico)?.produtoNome,
        encerranteInicial: inicial,
        encerranteFinal: final,
        litrosEncerrante: litros,
        litrosVendidos: sold,
        litrosAfericao: afericao,
        valorVendido: fromCents(toCents(valor) + own.cents),
        diferenca: litres3(litros - sold - afericao),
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
