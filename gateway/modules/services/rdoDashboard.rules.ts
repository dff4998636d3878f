/** Dashboard of the crews' hours in a period. */
import { RdoService, type RdoEquipeJson, type RdoJson } from "#schema/rdo/rdo_pb.js";
import { asPercent } from "../../../src/core/money/money.ts";
import { totaisDaEquipe } from "../../../src/modules/orders/shared/horas.ts";
import { mesmoNome } from "../../../src/modules/services/shared/crew.ts";
import { rule } from "../../core/rules.ts";
import { isBillable, reports } from "./reports.ts";
import { shower } from "./shared/ofOrder.ts";

rule(RdoService.method.dashboard, ({ from, to, pessoaId, unidade, situacaoServico }, context) => {
  const conditions = [
    ...(from ? [{ fieldName: "dataExecucao", operator: "GTE", value: from } as const] : []),
    ...(to ? [{ fieldName: "dataExecucao", operator: "LTE", value: to } as const] : []),
    ...(situacaoServico && situacaoServico !== "SITUACAO_SERVICO_UNSPECIFIED"
      ? [{ fieldName: "situacaoServico", value: situacaoServico }]
      : []),
  ];
  const show = shower(context);
  const units = new Map<string, number>();
  const rows: RdoEquipeJson[] = [];
  const counted: RdoJson[] = [];
  let [posted, lost] = [0, 0];
  const billable = new Map<string, boolean>();
  const isOpen = (id = "") => {
    if (!billable.has(id)) billable.set(id, isBillable(context, id));
    return billable.get(id);
  };
  for (const stored of reports(context).iterate({ conditions })) {
    const rdo = show(stored);
    const equipe = (rdo.equipe ?? []).filter((row) => !pessoaId || row.pessoaId === pessoaId);
    if (pessoaId && !equipe.length) continue;
    const { total } = totaisDaEquipe(equipe);
    if (rdo.unidade) units.set(rdo.unidade, (units.get(rdo.unidade) ?? 0) + total);
    if (unidade && rdo.unidade !== unidade) continue;
    counted.push(rdo);
    rows.push(...equipe);
    if (rdo.lancamentoId) posted += total;
    else if (!isOpen(rdo.pedidoId)) lost += total;
  }
  const { total, normais, horas50, horas100, noturno } = totaisDaEquipe(rows);
  const distinct = (values: (string | undefined)[]) => new Set(values).size;
  return {
    totalMinutos: total,
    horasNormaisMinutos: normais,
    horas50Minutos: horas50,
    horas100Minutos: horas100,
    percentualExtras: asPercent(horas50 + horas100, total),
    noturnoMinutos: noturno,
    relatorios: counted.length,
    colaboradores: distinct(rows.map((row) => row.pessoaId || mesmoNome(row.pessoaNome))),
    ordens: distinct(counted.map((rdo) => rdo.pedidoId)),
    comImpedimento: counted.filter(
      (rdo) => rdo.situacaoServico === "SITUACAO_SERVICO_IMPEDIDO" || rdo.impedimentos?.trim(),
    ).length,
    aLancarMinutos: total - posted - lost,
    percentualLancado: asPercent(posted, total),
    rascunhos: counted.filter(({ status }) => status === "RDO_STATUS_RASCUNHO").length,
    unidades: [...units].map(([key, minutos]) => ({ key, minutos })),
  };
});
