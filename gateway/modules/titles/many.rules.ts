/** Changes of many titles at once. An error names the title that caused it. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { AlteracaoJson, ListContasRequestJson } from "#schema/contas/operations_pb.js";
import { ContasService } from "#schema/contas/service_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { addCents, type Cents, fromCents, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid, naming, Refusal } from "../../core/errors.ts";
import { inPieces, type Outcome } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { withLostBoleto } from "../billing/shared/validity.ts";
import { isPlanned } from "./daily.rules.ts";
import { debtOn } from "./shared/debt.ts";
import { contentsOf, demandOpen, gatherTitles, MERGE, renegotiateTitles } from "./shared/gather.ts";
import { tellLowered } from "./lowered.ts";
import { titleFilter } from "./shared/queries.ts";
import { demandTitleRight, kindOf, readTitles } from "./rights.ts";
import { methodOf, outstandingBalance, titleLabel, titles, type Payment } from "./shared/titles.ts";
import { updateTitle } from "./titles.rules.ts";
import { advancesOff, askForWithdrawals, payBill } from "./shared/withdrawn.ts";
import { tellWithoutMoney } from "./withoutMoney.ts";

const count = (amount: number) => `${amount} ${amount === 1 ? "conta" : "contas"}`;

/**
 * Lets work on a title be called with its id alone, the form in which the rules below pass their
 * targets. The title is read again when its turn comes, so the work starts from what is stored
 * then and not from the list that was checked earlier.
 */
const named =
  (context: Context, work: (title: ContasJson) => unknown) =>
  (id: string): void => {
    const title = titles(context).get(id);
    naming(titleLabel(title), () => work(title));
  };

/** Runs the work on all titles. If the first check fails, nothing is done; titles that others change during the work are skipped and reported. */
async function allOf(work: () => Promise<Outcome<unknown>>): Promise<void> {
  // A Refusal that ends the whole work is reworded for the user, and any other error goes on
  // unchanged. The catch sees rejected promises, so work has to be async: an error thrown
  // directly, before there is a promise, would pass it by.
  const { results, refused } = await work().catch((error: unknown) => {
    throw error instanceof Refusal ? invalid(`Nada foi feito. O motivo é ${error.message}`) : error;
  });
  if (!refused.length) return;
  // Ten reasons at most keep the message readable. With 13 refused titles it lists 10 and ends
  // with "E mais 3."
  const reasons = refused.slice(0, 10).map(({ message }) => message);
  const more = refused.length > reasons.length ? ` E mais ${refused.length - reasons.length}.` : "";
  // Throws even though part of the titles has been changed, so the calling rule ends here and
  // returns neither its result nor its notices.
  throw invalid(`Feito em ${count(results.length)}. Ficou como estava ${reasons.join(" ")}${more}`);
}

// --- Changing many titles

const targets = ["pessoaId", "planoContaId", "centroCustoId", "semPlanoConta"] as const;

/** The selected titles, or those that match the filter. Without either nothing is changed, instead of everything. */
function targetOf(context: Context, tipo: string, request: ListContasRequestJson, onlyOpen: boolean): ContasJson[] {
  const ids = [...(request.filter?.ids ?? []), ...(request.ids ?? [])];
  // An empty string or false doesn't count as a filter, so a request with nothing but such values
  // is refused below.
  const hasFilter = targets.some((member) => request[member]);
  if (!ids.length && !hasFilter)
    throw invalid("Liste as contas ou escolha um filtro: sem isso, nenhuma conta é alterada.", "listContasRequest");
  const listed = ids.length ? readTitles(context, ids, "altera") : [];
  // Needed for the listed titles alone, because the filter further down asks for the right tipo
  // itself.
  if (listed.some((title) => title.tipo !== tipo)) throw invalid("Escolha só contas a pagar ou só contas a receber.");
  // Titles picked by hand have to pass demandOpen, while the filter simply leaves out what isn't
  // PENDENTE.
  if (onlyOpen) demandOpen(listed);
  if (!hasFilter) return listed;
  const { pessoaId, planoContaId, centroCustoId, semPlanoConta } = request;
  const filter = titleFilter(context, {
    tipo,
    pessoaId,
    planoContaId,
    centroCustoId,
    semPlanoConta,
    situacao: onlyOpen ? ["PENDENTE"] : ["PENDENTE", "QUITADO"],
  });
  // List and filter add up. A title that is in both is dropped from the filter's part, or it would
  // be changed twice.
  const known = new Set(ids);
  return [
    ...listed,
    ...titles(context)
      .list(filter)
      .filter(({ id }) => !known.has(id!)),
  ];
}

/**
 * Splits the request by which titles may take the change: accounts and cost centres also fit
 * settled titles, while value, currency, due date and automatic settlement are for open ones. A
 * key is present just when its change was asked for, since spreading false adds nothing. The rule
 * counts these keys to see what was chosen, so a key with undefined as its default would break
 * that.
 */
function changesOf(change: AlteracaoJson): { everywhere: ContasJson; open: ContasJson } {
  if (change.baixaAutomatica && change.naoBaixaAutomatica)
    throw invalid("Escolha: com ou sem baixa automática.", "alteracao");
  if (change.alterarTipoMoeda && !["BRL", "USD"].includes(change.tipoMoeda ?? ""))
    throw invalid("Escolha a nova moeda.", "alteracao.tipoMoeda");
  // The order decides when both are asked for: a new account or cost centre comes after the
  // removal and overwrites the emptied fields.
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

const changeTitles = inPieces(
  "titles",
  "Alteração conjunta de contas",
  (context, { everywhere, open }: ReturnType<typeof changesOf>) =>
    named(context, (title) => {
      // Switch on automatic settlement only for titles that are not overdue.
      const isLate = open.baixaAutomatica && dayOf(title.vencimento!) < today();
      // Spread last in the update, so it wins over `open`: an overdue title keeps the setting it
      // had, and still gets the other changes of the same request.
      const own = isLate ? { baixaAutomatica: title.baixaAutomatica } : {};
      return updateTitle(context, title, { ...title, ...everywhere, ...open, ...own });
    }),
);

/** Boletos that customers can't pay any more, and titles that stay open in spite of automatic settlement. */
function leftToDo(context: Context, before: readonly ContasJson[], { baixaAutomatica }: ContasJson): string[] {
  // Reads the titles again after the change, as `before` still holds the old state. What can't be
  // found any more drops out.
  const now = before.flatMap(({ id = "" }) => titles(context).find(id) ?? []);
  const boletos = withLostBoleto(context, before, now).length;
  // Counts by the result: changeTitles leaves the setting of overdue titles alone, so those that
  // had it off still show it off here.
  const late = baixaAutomatica ? now.filter((title) => !title.baixaAutomatica).length : 0;
  const unplanned = baixaAutomatica ? now.filter((title) => title.baixaAutomatica && !isPlanned(title)).length : 0;
  return [
    ...(boletos
      ? [`${countText(boletos, "boleto não vale", "boletos não valem")} mais: gere e envie outros aos clientes.`]
      : []),
    ...(late
      ? [`${countText(late, "conta já venceu e não terá", "contas já venceram e não terão")} baixa automática.`]
      : []),
    ...(unplanned
      ? [
          `${countText(unplanned, "conta ainda não tem", "contas ainda não têm")} forma de pagamento nem caixa previstos, e sem eles a baixa automática não acontece. Informe-os em cada conta.`,
        ]
      : []),
  ];
}

rule(ContasService.method.alteracaoConjunta, async ({ listContasRequest = {}, alteracao = {}, tipo = "" }, context) => {
  const kind = kindOf(tipo || listContasRequest.tipo);
  demandTitleRight(context, kind, "altera");
  const { everywhere, open } = changesOf(alteracao);
  // Automatic settlement will book payments later, so whoever switches it on needs the right to
  // settle besides the right to change.
  if (open.baixaAutomatica) demandTitleRight(context, kind, "baixa");
  // One change for open titles limits the whole request to them. A new cost centre alone also
  // reaches settled titles; together with a new due date it reaches just the open ones.
  const onlyOpen = Object.keys(open).length > 0;
  if (!onlyOpen && !Object.keys(everywhere).length) throw invalid("Escolha ao menos uma alteração.", "alteracao");
  const before = targetOf(context, kind, listContasRequest, onlyOpen);
  const ids = before.map(({ id }) => id!);
  await allOf(() => changeTitles(context, ids, { everywhere, open }));
  const avisos = onlyOpen ? leftToDo(context, before, open) : [];
  return { result: `${count(ids.length)} no alvo`, count: ids.length, avisos };
});

// --- Settling many titles

interface Settlement extends Payment {
  /**
   * Undefined isn't the same as false: faturamentoConjunto tests for `!== false`, so a missing
   * answer is treated there like true.
   */
  withdrawnBefore?: boolean;
  /** The one title of which only a part is paid. */
  inPart?: { id: string; valor: number };
}

/**
 * Takes out the two fields that Payment doesn't have, and sets `valor` just for the title that is
 * paid in part.
 */
const paymentFor = ({ id }: ContasJson, { withdrawnBefore: _, inPart, ...payment }: Settlement): Payment =>
  inPart?.id === id ? { ...payment, valor: inPart!.valor } : payment;

const settle = (context: Context, settlement: Settlement) =>
  named(context, (title) => {
    const own = paymentFor(title, settlement);
    const booked = payBill(context, title, own, settlement.withdrawnBefore);
    // Comes after payBill because it needs the title and the payment as they were booked.
    tellWithoutMoney(context, booked.title, booked.payment);
    return booked;
  });
const settleTitles = inPieces("settlement", "Faturamento conjunto de contas", settle);

/** What an amount pays of somebody's debts: those that fall due first, and of the last one what is left. */
function paidBy(list: readonly ContasJson[], amount: Cents): { paid: ContasJson[]; inPart?: Settlement["inPart"] } {
  // An amount can only be shared out among debts of one person in one currency; otherwise the
  // subtraction below would mix them.
  if (new Set(list.map(({ pessoaId, tipoMoeda }) => `${pessoaId} ${tipoMoeda}`)).size > 1)
    throw invalid("Para pagar só uma parte, escolha contas de uma pessoa só.", "valor");
  const paid: ContasJson[] = [];
  let left = amount;
  // With debts of 100, 50 and 80 in order of due date and an amount of 120, the first is paid in
  // full, the second gets the remaining 20 as `inPart`, and the third isn't touched. With 150 the
  // loop stops after two titles and there is no `inPart`.
  for (const title of list.toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!))) {
    if (!left) break;
    paid.push(title);
    const { total } = debtOn(title);
    if (left < total) return { paid, inPart: { id: title.id!, valor: fromCents(left) } };
    left -= total;
  }
  return { paid };
}

/** After all that people have got in advance. */
const leftToPay = (context: Context, list: readonly ContasJson[], formaPagamentoId: string): Cents =>
  addCents(
    advancesOff(
      context,
      list.map((title) => [title, { formaPagamentoId }] as const),
    ).map(({ now }) => now),
  );

rule(ContasService.method.faturamentoConjunto, async (request, context) => {
  const { ids: wanted = [], formaPagamentoId = "", formaPagamentoNome, caixaId, cartaCreditoId = "" } = request;
  const { withdrawnBefore } = request;
  if (!formaPagamentoId && !cartaCreditoId) throw invalid("Escolha a forma de pagamento.", "formaPagamentoId");
  const chosen = readTitles(context, wanted, "baixa");
  demandOpen(chosen);
  // Refuse if the total debt has changed since the user saw it, such as by another payment.
  const owed = chosen.reduce((total, title) => total + debtOn(title).total, 0);
  // The check is skipped if the request names no debt or zero.
  if (toCents(request.divida) && toCents(request.divida) !== owed)
    throw invalid(
      `A dívida mudou e agora soma ${formataDinheiro(fromCents(owed), chosen[0]!.tipoMoeda)}. Nada foi registrado: abra as contas de novo e confira o valor.`,
      "divida",
    );
  const amount = toCents(request.valor);
  if (amount > owed)
    throw invalid(
      `As contas somam ${formataDinheiro(fromCents(owed), chosen[0]!.tipoMoeda)}. O valor é maior.`,
      "valor",
    );
  // Whoever has taken off himself what was given in advance pays them all.
  const isLessAdvances =
    amount > 0 && amount < owed && withdrawnBefore !== false && amount === leftToPay(context, chosen, formaPagamentoId);
  // No amount means all chosen titles. If they owe 300 and advances cover 50, an amount of 250
  // also settles them all, instead of leaving the last one partly open.
  const { paid: list, inPart } = amount && !isLessAdvances ? paidBy(chosen, amount) : { paid: chosen };
  const ids = list.map(({ id }) => id!);
  const dataHora = new Date().toISOString();
  const payment = {
    formaPagamentoId,
    formaPagamentoNome,
    caixaId,
    cartaCreditoId: cartaCreditoId.trim(),
    situacao: "LANCADO",
    dataHora,
    fixedFeeOn: ids[0],
    withdrawnBefore,
    inPart,
  } as const;
  // Comes before the first booking. It sees the same amounts that settle will book, as both take
  // them from paymentFor.
  askForWithdrawals(
    context,
    list.map((title) => [title, paymentFor(title, payment)] as const),
    withdrawnBefore,
  );
  const method = methodOf(context, formaPagamentoId);
  // Payments by credit letter or cashback are booked in one transaction: the balance must be enough for all titles.
  const isLimited = payment.cartaCreditoId || method?.tipoPagamento === "CARTA CREDITO" || method?.usarCarteiraCashback;
  // The async arrow matters for the transaction: an error thrown inside it becomes a rejection,
  // which allOf can then report as nothing done.
  await allOf(async () =>
    isLimited
      ? { results: context.transaction(() => ids.map(settle(context, payment))), refused: [] }
      : settleTitles(context, ids, payment),
  );
  return { result: `${count(ids.length)} em uma baixa` };
});

// --- Merge and renegotiation

const MOST_INSTALMENTS = 120;

// Does two things: with `parcelas` it renegotiates one or more titles into instalments, without it
// merges at least two into one.
rule(ContasService.method.mesclaContas, ({ ids = [], parcelas = 0, vencimento, valor, divida }, context) => {
  const list = readTitles(context, ids, "altera");
  if (parcelas) {
    if (!list.length) throw invalid("Selecione ao menos uma conta.", "ids");
    if (parcelas < 0 || parcelas > MOST_INSTALMENTS)
      throw invalid(`Informe de 1 a ${MOST_INSTALMENTS} parcelas.`, "parcelas");
    // Today is still allowed as the first due date.
    if (!vencimento || dayOf(vencimento) < today())
      throw invalid("O primeiro vencimento não pode estar no passado.", "vencimento");
    if (toCents(valor) < 0) throw invalid("Informe um valor maior que zero.", "valor");
    demandTitleRight(context, list[0].tipo, "cria");
    const made = renegotiateTitles(context, list, {
      count: parcelas,
      firstDay: dayOf(vencimento),
      total: toCents(valor),
      debt: toCents(divida),
    });
    // Compares what was owed before with the new instalments: if 500 became 450, the notice is
    // about 50. Bills to pay are passed over there.
    tellLowered(context, list, made);
    return { result: `Contas nº ${made.map(({ numero }) => numero).join(", ")}` };
  }
  if (list.length < 2) throw invalid("Selecione ao menos duas contas.", "ids");
  // The merge results in a new title, so the right to change the old ones isn't enough.
  demandTitleRight(context, list[0].tipo, "cria");
  const { numero } = gatherTitles(context, list, { ...contentsOf(list), origem: MERGE });
  return { result: `Conta nº ${numero}` };
});

rule(ContasService.method.getOutstandingBalance, ({ pessoaId = "" }, context) => {
  demandTitleRight(context, "rec", "consulta");
  return { saldo: outstandingBalance(context, pessoaId) };
});
