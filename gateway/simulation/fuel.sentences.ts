import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { fillUps } from "./fuel.ts";
import { sentence } from "./story.ts";

export const litres = sentence("Each litre that left the pump was paid, or waits for it", async (town, compare) => {
  if (!fillUps(town).length) return;
  const found = await town.list<AbastecimentoJson>("/posto/abastecimentos/list", {});
  const sumOf = (situacao: string) =>
    found.reduce((sum, one) => sum + (one.situacao === situacao ? Number(one.volume) : 0), 0);
  for (const [isPaid, situacao] of [
    [true, "SITUACAO_VENDIDO"],
    [false, "SITUACAO_PENDENTE"],
  ] as const) {
    const own = fillUps(town).filter((one) => Boolean(one.isPaid) === isPaid);
    const sum = own.reduce((total, one) => total + one.litres, 0);
    compare(`litres ${isPaid ? "paid" : "to be paid"}`, String(sum), String(sumOf(situacao)));
  }
});
