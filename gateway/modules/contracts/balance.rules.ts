/** The remaining balance of a contract, which can be paid back to the customer, or by him, outside of its cycles. */
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import { PedidoSchema, type PedidoJson, type PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { CONTRACT, periodOf } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { serviceNotesOn } from "../../../src/modules/orders/shared/notes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { newId, followRecords } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { owedText } from "../billing/shared/validity.ts";
import { sentNotes } from "../orders/shared/cancel.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { orders } from "../orders/shared/orders.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { isBooked } from "../titles/shared/debt.ts";
import { followSale } from "../titles/shared/receivables.ts";
import { withSuccessors } from "../titles/shared/successors.ts";
import { cancelTitle, lowerPayable, makeTitles, raisePayable, titles, titlesOf } from "../titles/shared/titles.ts";
import { contractOf, readContract, settleContract, type Contract } from "./shared/contract.ts";
import { cyclesOf, firstIdOf } from "./shared/cycles.ts";

const SOURCE = "CONTRATO";
/** Begins the id of an entry by which a contract's credit has lowered a title. */
const REDUCTION = "contrato-";

export const noted = defineEvent({
  key: "vendas.contrato.notas_a_cancelar",
  name: "Notas de contratos cancelados",
  description:
    "As notas de um contrato que você cancelou, suspendeu ou acertou cobram mais ou menos do que foi prestado",
  group: "vendas",
});

/** Only people replace notes. Those of periods that have not begun were named when the contract was cancelled. */
function tellNotes(context: Context, order: PedidoJson, refund?: ContasJson): void {
  const { user } = context.caller;
  const cycle = cyclesOf(context, order).findLast(
    (one) => toCents(one.contract?.acertado) > 0 && (periodOf(one)?.start ?? "") <= today(),
  );
  const notes = cycle ? sentNotes(cycle) : [];
  if (!user || !notes.length) return;
  const [title, verb] = notes.length === 1 ? ["há uma nota", "Substitua-a"] : ["há notas", "Substitua-as"];
  const withheld = sum(
    serviceNotesOn(cycle!).map(({ id }) => context.records(NfseSchema).find(id)?.impostos?.valorRetido),
  );
  const first =
    withheld && refund
      ? ` O cliente reteve impostos dela, e volta a dever uma parte: pague a conta nº ${refund.numero} só depois.`
      : "";
  const body = `${notes.join(", ")} (${documentLabel(cycle!)}) ainda cobra o que foi devolvido. ${verb} pelo valor do que foi prestado, ou a empresa paga imposto sobre o resto.${first}`;
  notify(context, { event: noted, title: `Saldo devolvido: ${title} a substituir`, body, actionUrl: "/nfse" }, [
    user.id!,
  ]);
}

/** What is collected beside the cycles stands on no note of theirs. */
function tellMissingNote(context: Context, order: PedidoJson, { numero, valor }: ContasJson): void {
  const { user } = context.caller;
  const notes = cyclesOf(context, order).flatMap(sentNotes);
  if (!user || !notes.length) return;
  const body = `${formataDinheiro(valor)} (conta nº ${numero}) não estão na ${notes.at(-1)}, nem estarão na do próximo ciclo. Emita uma nota deste valor.`;
  notify(context, { event: noted, title: "Saldo cobrado: falta a nota", body, actionUrl: "/nfse" }, [user.id!]);
}

const balanceOf = ({ cycles }: Contract): Cents => cycles.findLast(({ orderId }) => orderId)?.left ?? 0;

/** Whose credit it is: whoever has paid, also if the contract goes on in another name. */
const creditorOf = (context: Context, order: PedidoJson): PedidoPessoaJson =>
  cyclesOf(context, order).findLast(({ pagamentos }) => pagamentos?.some(isEffective))?.pessoa ?? order.pessoa ?? {};

/**
 * Takes a credit off what the customer still owes for the contract, and answers the lowered titles, with what they ask for now.
 * While it goes on, the next one due is the first; once it has ended the last one, so that the days that were served are paid
 * now, and not in a year.
 */
function lowerDebts(
  context: Context,
  order: PedidoJson,
  credit: Cents,
  reason: string,
): { contaId: string; told: string }[] {
  const debts = withSuccessors(
    context,
    // Without the note that withheld taxes, he owes them too.
    cyclesOf(context, order).flatMap((cycle) => [
      ...debtsOfSale(context, cycle),
      ...titlesOf(context, "NFE", cycle.id!).filter(({ tipo }) => tipo === "rec"),
    ]),
  );
  const newcomer = creditorOf(context, order).id === order.pessoa?.id ? undefined : order.pessoa?.id;
  let left = credit;
  const direction = order.contract?.status === "CONTRACT_STATUS_ACTIVE" ? 1 : -1;
  return debts
    .filter(({ situacao, pessoaId }) => situacao === "PENDENTE" && (!newcomer || pessoaId !== newcomer))
    .toSorted((a, b) => direction * (a.vencimento ?? "").localeCompare(b.vencimento ?? ""))
    .flatMap((title) => {
      const amount = Math.min(left, toCents(title.valorAberto));
      if (amount <= 0) return [];
      left -= amount;
      const id = `${REDUCTION}${firstIdOf(order)}:${newId()}`;
      const lowered = lowerPayable(context, title.id!, { id, amount, reason });
      followSale(context, lowered);
      return { contaId: lowered.id!, told: owedText(context, [title], lowered) };
    });
}

rule(PedidoService.method.settleContractBalance, ({ id = "" }, context) =>
  context.transaction(() => {
    const order = readContract(context, id);
    const balance = balanceOf(contractOf(context, order));
    if (!balance) throw invalid("Este contrato não tem saldo a acertar.");
    const pessoa = balance < 0 ? creditorOf(context, order) : order.pessoa;
    const { contract } = order;
    const descricao = `${balance < 0 ? "Crédito" : "Saldo"} do contrato nº ${contract?.number || documentLabel(order)}`;
    const lowered = balance < 0 ? lowerDebts(context, order, -balance, descricao) : [];
    const avisos = lowered.map(({ told }) => told);
    const left = balanceOf(contractOf(context, order));
    if (!left) {
      tellNotes(context, order);
      return { pedido: orders(context).get(id), contaId: lowered[0]?.contaId, avisos };
    }
    const [title] = makeTitles(
      context,
      { tipo: left < 0 ? "pag" : "rec", origem: SOURCE, origemId: firstIdOf(order) },
      [
        {
          key: newId(),
          descricao,
          valor: fromCents(Math.abs(left)),
          vencimento: startOf(today()),
          pessoaId: pessoa?.id,
          pessoaNome: pessoa?.nome,
          pessoaCpfCnpj: pessoa?.cpfCnpj,
        },
      ],
    );
    if (left < 0) tellNotes(context, order, title);
    else tellMissingNote(context, order, title!);
    return { pedido: orders(context).get(id), contaId: title!.id, avisos };
  }),
);

/** A contract that takes its credit along to another customer: whoever has paid that hears of it. */
joinSales("contractCredits", {
  of: [CONTRACT],
  stored: (context, order, before) => {
    const former = before?.pessoa;
    // What was paid of this very cycle is told with its payments.
    if (!context.caller.user || !former?.id || former.id === order.pessoa?.id || before?.pagamentos?.some(isEffective))
      return;
    const credit = -balanceOf(contractOf(context, order));
    if (credit <= 0) return;
    const label = documentLabel(order);
    tellCustomer(context, former.id, (company) => ({
      subject: `Seu contrato em ${company} mudou`,
      text: `${label}, em que você tem ${formataDinheiro(fromCents(credit))} de crédito, agora está em nome de outra pessoa.`,
    }));
    tellTakenBack(context, {
      what: `${label}: o crédito de ${former.nome} passou a ${order.pessoa?.nome || "ninguém"}`,
      amount: credit,
      actionUrl: documentPath(order),
      isUsual: true,
    });
  },
});

const isUnpaidRefund = ({ tipo, situacao, faturaId, pagamentos }: ContasJson): boolean =>
  tipo === "pag" && situacao === "PENDENTE" && !faturaId && !pagamentos?.some(isBooked);

/**
 * When a contract goes on after all, unpaid refunds are cancelled, and the instalments that its credit had lowered are owed again:
 * the credit was for days that will be served.
 */
export function keepCredit(context: Context, order: PedidoJson, since: string): void {
  const reason = "O contrato foi reativado";
  const firstId = firstIdOf(order);
  for (const title of titlesOf(context, SOURCE, firstId))
    if (isUnpaidRefund(title) && title.createdAt! >= since) cancelTitle(context, title, reason);
  for (const { titleId = "" } of contractOf(context, order).facts.settled ?? [])
    for (const payment of titles(context).find(titleId)?.pagamentos ?? [])
      if (payment.id!.startsWith(`${REDUCTION}${firstId}:`) && isBooked(payment) && payment.createdAt! >= since)
        raisePayable(context, titleId, payment.id!, reason);
}

/** A refund that nobody has paid yet ends when what it was to give back was never paid after all. */
joinSales("contractRefunds", {
  of: [CONTRACT],
  stored: (context, order, before) => {
    if (before?.situacao !== "FECHADO" || order.situacao === "FECHADO") return;
    for (const title of titlesOf(context, SOURCE, firstIdOf(order)))
      if (isUnpaidRefund(title) && balanceOf(contractOf(context, order)) > 0)
        cancelTitle(context, title, `${documentLabel(order)} não está mais pago`);
  },
});

/** What a title settles beside the cycles, and since when: above 0 the customer got it, below 0 he owes it. */
function settledBy(title: ContasJson, counts: boolean): { firstId: string; day: string; value: number }[] {
  const { origem, origemId = "", tipo, valor, createdAt, pagamentos = [] } = title;
  const dayFrom = (moment = createdAt) => dayOf(moment ?? new Date());
  if (origem === SOURCE)
    return [{ firstId: origemId, day: dayFrom(), value: counts ? (tipo === "pag" ? 1 : -1) * Number(valor) : 0 }];
  const reductions = pagamentos.filter(({ id }) => id?.startsWith(REDUCTION));
  const byContract = Map.groupBy(reductions, ({ id = "" }) => id.slice(REDUCTION.length).split(":")[0]!);
  return [...byContract].map(([firstId, all]) => ({
    firstId,
    day: dayFrom(all[0]!.createdAt),
    value: counts ? sum(all.filter(isBooked).map(({ valorDesconto }) => valorDesconto)) : 0,
  }));
}

/** Updates the contract's balance when a title that settles it is changed, cancelled or deleted. */
followRecords((store, { typeName }, { org, id }) => {
  if (typeName !== ContasSchema.typeName) return;
  const entry = store.get(typeName, org, id);
  const title = (entry?.data ?? {}) as ContasJson;
  const context = new Context(store, { orgId: org });
  for (const { firstId, day, value } of settledBy(title, !entry?.deletedAt && title.situacao !== "CANCELADO")) {
    const order = context.records(PedidoSchema).first({ match: { "contract.firstId": firstId } });
    if (!order) continue;
    let change = 0;
    settleContract(context, order, ({ facts }) => {
      const known = facts.settled?.find(({ titleId }) => titleId === id);
      change = toCents(value) - toCents(known?.value);
      if (!change) return facts;
      const others = (facts.settled ?? []).filter((one) => one !== known);
      return { ...facts, settled: [...others, { day: known?.day ?? day, value, titleId: id }] };
    });
    // The balance was moved to the contract into which this one was merged.
    const merged = cyclesOf(context, order).find(({ situacao }) => situacao === "USADO EM MESCLAGEM");
    const heir = orders(context).find(merged?.mesclagemId ?? "");
    if (heir && change)
      settleContract(context, heir, ({ facts }) => ({
        ...facts,
        opening: fromCents(toCents(facts.opening) + change),
      }));
  }
});
