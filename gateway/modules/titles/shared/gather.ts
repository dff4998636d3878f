/** One new title over several: a merge, or the invoice of an agreement. What was owed on that day moves over to it. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { debtOn, settled } from "./debt.ts";
import { describe, keepTitle, titleLabel, titles } from "./titles.ts";

/** Titles that stand for others: an agreement's invoice, or a merge. */
export const INVOICE = "FATURA";
export const MERGE = "MESCLAGEM";

/** Says which one stands in the way of work on many. */
export function demandOpen(list: readonly ContasJson[]): void {
  const blocked = list.find(({ situacao }) => situacao !== "PENDENTE");
  if (blocked) throw invalid(`Nada foi feito: ${titleLabel(blocked)} ${blocked.situacao === "QUITADO" ? "já está quitada" : "foi cancelada"}.`);
}

function demandAlike(list: readonly ContasJson[]): void {
  const [first] = list;
  const differs = (member: keyof ContasJson) => list.some((title) => (title[member] || "") !== (first[member] || ""));
  if (differs("tipo")) throw invalid("Escolha só contas a pagar ou só contas a receber.");
  if (differs("pessoaId") || (!first.pessoaId && differs("pessoaNome"))) throw invalid("As contas devem ser todas da mesma pessoa.");
  if (list.some(({ tipoMoeda }) => (tipoMoeda || "BRL") !== (first.tipoMoeda || "BRL"))) throw invalid("As contas devem ser todas na mesma moeda.");
}

export function gatherTitles(context: Context, list: readonly ContasJson[], further: ContasJson & { origem: typeof INVOICE | typeof MERGE; dueDay?: Day }): ContasJson {
  demandOpen(list);
  demandAlike(list);
  const [first] = list;
  const { dueDay, ...own } = further;
  const earliest = list.map(({ vencimento }) => (vencimento ? dayOf(vencimento) : today())).sort()[0];
  const same = (member: keyof ContasJson) => list.every((title) => title[member] === first[member]);
  return context.transaction(() => {
    const gathered = keepTitle(context, {
      id: newId(),
      tipo: first.tipo,
      pessoaId: first.pessoaId, pessoaNome: first.pessoaNome, pessoaCpfCnpj: first.pessoaCpfCnpj,
      tipoMoeda: first.tipoMoeda, cotacaoMoeda: first.cotacaoMoeda,
      ...(same("planoContaId") && { planoContaId: first.planoContaId, planoContaNome: first.planoContaNome }),
      ...(same("centroCustoId") && { centroCustoId: first.centroCustoId, centroCustoNome: first.centroCustoNome }),
      ...(same("multaPercentual") && { multaPercentual: first.multaPercentual }),
      ...(same("jurosMesPercentual") && { jurosMesPercentual: first.jurosMesPercentual }),
      ...(same("tipoPagamento") && { tipoPagamento: first.tipoPagamento }),
      orgId: first.orgId, orgNome: first.orgNome,
      ...own,
      descricao: describe(own.descricao ?? ""),
      numero: titles(context).nextNumber("numero"),
      valor: fromCents(list.reduce((sum, title) => sum + debtOn(title).total, 0)),
      vencimento: startOf(dueDay ?? (earliest < today() ? today() : earliest)),
      pagamentos: [],
    });
    for (const title of list) {
      keepTitle(
        context,
        { ...title, situacao: "QUITADO", baixadoSistema: true, faturaId: gathered.id, dataHoraQuitacao: new Date().toISOString(), boletoUrl: "", boletoLinhaDigitavel: "", boletoVencimento: undefined },
        title,
      );
    }
    return settled(titles(context).get(gathered.id!));
  });
}
