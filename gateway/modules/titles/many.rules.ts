/** Many titles at once: all of it happens, or nothing, and the title that stands in the way is named. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { AlteracaoJson, ListContasRequestJson } from "#schema/contas/operations_pb.js";
import { ContasService } from "#schema/contas/service_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { demandOpen, gatherTitles, MERGE } from "./shared/gather.ts";
import { titleFilter } from "./shared/queries.ts";
import { demandTitleRight, kindOf, readTitles } from "./shared/rights.ts";
import { bookPayment, outstandingBalance, titleLabel, titles } from "./shared/titles.ts";
import { updateTitle } from "./titles.rules.ts";

const count = (amount: number) => `${amount} ${amount === 1 ? "conta" : "contas"}`;

/** A refusal names the title that it is about. */
function each(list: readonly ContasJson[], work: (title: ContasJson) => void): void {
  for (const title of list) {
    try {
      work(title);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      throw invalid(`Nada foi feito. O motivo é ${titleLabel(title)}: ${error.message}`);
    }
  }
}

// --- Joint change

const targets = ["pessoaId", "planoContaId", "centroCustoId", "semPlanoConta"] as const;

/** The titles that were listed, and those that match; without either nothing is meant, and not everything. */
function targetOf(context: Context, tipo: string, request: ListContasRequestJson, onlyOpen: boolean): ContasJson[] {
  const ids = [...(request.filter?.ids ?? []), ...(request.ids ?? [])];
  const hasFilter = targets.some((member) => request[member]);
  if (!ids.length && !hasFilter) throw invalid("Liste as contas ou escolha um filtro: sem isso, nenhuma conta é alterada.", "listContasRequest");
  const listed = ids.length ? readTitles(context, ids, "altera") : [];
  if (listed.some((title) => title.tipo !== tipo)) throw invalid("Escolha só contas a pagar ou só contas a receber.");
  if (onlyOpen) demandOpen(listed);
  if (!hasFilter) return listed;
  const { pessoaId, planoContaId, centroCustoId, semPlanoConta } = request;
  const filter = titleFilter(context, { tipo, pessoaId, planoContaId, centroCustoId, semPlanoConta, situacao: onlyOpen ? ["PENDENTE"] : ["PENDENTE", "QUITADO"] });
  const known = new Set(ids);
  return [...listed, ...titles(context).list(filter).filter(({ id }) => !known.has(id!))];
}

function changesOf(change: AlteracaoJson): { everywhere: ContasJson; open: ContasJson } {
  if (change.baixaAutomatica && change.naoBaixaAutomatica) throw invalid("Escolha: com ou sem baixa automática.", "alteracao");
  if (change.alterarTipoMoeda && !["BRL", "USD"].includes(change.tipoMoeda ?? "")) throw invalid("Escolha a nova moeda.", "alteracao.tipoMoeda");
  return {
    everywhere: {
      ...(change.removerPlanoContas && { planoContaId: "", planoContaNome: "" }),
      ...(change.planoContaId && { planoContaId: change.planoContaId, planoContaNome: change.planoContaNome }),
      ...(change.removerCentroCustos && { centroCustoId: "", centroCustoNome: "" }),
      ...(change.centroCustoId && { centroCustoId: change.centroCustoId, centroCustoNome: change.centroCustoNome }),
    },
    open: {
      ...(toCents(change.valor) > 0 && { valor: change.valor }),
      ...(change.alterarTipoMoeda && { tipoMoeda: change.tipoMoeda }),
      ...(change.baixaAutomatica && { baixaAutomatica: true }),
      ...(change.naoBaixaAutomatica && { baixaAutomatica: false }),
      ...(change.vencimento && { vencimento: change.vencimento }),
    },
  };
}

rule(ContasService.method.alteracaoConjunta, ({ listContasRequest = {}, alteracao = {}, tipo = "" }, context) => {
  const kind = kindOf(tipo || listContasRequest.tipo);
  demandTitleRight(context, kind, "altera");
  const { everywhere, open } = changesOf(alteracao);
  const onlyOpen = Object.keys(open).length > 0;
  if (!onlyOpen && !Object.keys(everywhere).length) throw invalid("Escolha ao menos uma alteração.", "alteracao");
  return context.transaction(() => {
    const list = targetOf(context, kind, listContasRequest, onlyOpen);
    each(list, (title) => updateTitle(context, title, { ...title, ...everywhere, ...open }));
    return { result: `${count(list.length)} no alvo` };
  });
});

// --- Joint settlement

rule(ContasService.method.faturamentoConjunto, (request, context) => {
  const { ids = [], formaPagamentoId = "", formaPagamentoNome, caixaId, cartaCreditoId = "" } = request;
  if (!formaPagamentoId && !cartaCreditoId) throw invalid("Escolha a forma de pagamento.", "formaPagamentoId");
  return context.transaction(() => {
    const list = readTitles(context, ids, "baixa");
    demandOpen(list);
    each(list, ({ id }) => void bookPayment(context, id!, { formaPagamentoId, formaPagamentoNome, caixaId, cartaCreditoId: cartaCreditoId.trim(), situacao: "LANCADO" }));
    return { result: `${count(list.length)} em uma baixa` };
  });
});

// --- Merge

rule(ContasService.method.mesclaContas, ({ ids = [] }, context) => {
  const list = readTitles(context, ids, "altera");
  if (list.length < 2) throw invalid("Selecione ao menos duas contas.", "ids");
  demandTitleRight(context, list[0].tipo, "cria");
  const numbers = list.map(({ numero }) => numero).join(", ");
  const { numero } = gatherTitles(context, list, { descricao: `Mesclagem das contas nº ${numbers}`, origem: MERGE });
  return { result: `Conta nº ${numero}` };
});

rule(ContasService.method.getOutstandingBalance, ({ pessoaId = "" }, context) => {
  demandTitleRight(context, "rec", "consulta");
  return { saldo: outstandingBalance(context, pessoaId) };
});
