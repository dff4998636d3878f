/** A daily work report as its layout prints it, for the viewer and for signatures. */
import type { RdoJson } from "#schema/rdo/rdo_pb.js";
import {
  minutosParaHHMM,
  minutosTrabalhados,
  rotuloSituacaoServico,
  totaisDaEquipe,
} from "../../orders/shared/horas.ts";

export function printedReport(rdo: RdoJson) {
  const totals = Object.entries(totaisDaEquipe(rdo.equipe)).map(
    ([name, value]) => [name, name === "pessoas" ? value : minutosParaHHMM(value)] as const,
  );
  return {
    ...rdo,
    situacao: rotuloSituacaoServico(rdo.situacaoServico),
    totais: Object.fromEntries(totals),
    equipe: (rdo.equipe ?? []).map((row) => ({
      ...row,
      intervalo: minutosParaHHMM(row.intervaloMinutos),
      trabalhado: minutosParaHHMM(minutosTrabalhados(row)),
      horas50: minutosParaHHMM(row.horas50Minutos),
      horas100: minutosParaHHMM(row.horas100Minutos),
      noturno: minutosParaHHMM(row.noturnoMinutos),
    })),
  };
}
