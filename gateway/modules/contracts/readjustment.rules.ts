/** Readjustment plans: which contracts are raised, the batches for that, and the notices to customers. */
import { setImmediate as breath } from "node:timers/promises";
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import type { ContractReadjustmentAppliedJson } from "#schema/pedido/contract_pb.js";
import { ContractFactsSchema, type ContractRiseJson } from "#schema/pedido/contract_facts_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import {
  LoteSchema,
  ReadjustmentPlanSchema,
  ReadjustmentPlanService,
  type ItemLoteJson,
  type LoteJson,
  type ReadjustmentPlanJson,
  type SimulaResponseJson,
  type SituacaoContratoJson,
} from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths } from "../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents } from "../../../src/core/money/money.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { cyclesFrom, type Cycle } from "../../../src/modules/contracts/shared/cyclesFrom.ts";
import { effectiveReadjustment, isLeftOut } from "../../../src/modules/contracts/shared/readjustment.ts";
import { paidCents } from "../../../src/modules/orders/shared/totals.ts";
import { messagePhone } from "../../../src/modules/people/shared/billedAddress.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { guardRecords } from "../../core/guards.ts";
import { isTimeFor } from "../../core/night.ts";
import { defineEvent, keeperOf, notifyKeeper } from "../../core/notifications.ts";
import { inPortions, PORTION_MS } from "../../core/pieces.ts";
import { restoresOneDefault } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { approvedBy, templateFor, wordsBy } from "../messages/shared/chosenTemplate.ts";
import { automaticWhatsApp, lookAgain, sendInTurn } from "../messages/shared/sending.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { addressNow } from "../people/shared/contacts.ts";
import { listIndexes, typeIndex } from "./indexes.ts";
import { withRise } from "./facts.ts";
import { changeIn, isNear, promisedRise, riseDay, risenTotal, riseOf } from "./readjustment.ts";
import { contractOf, settleContract, type Contract } from "./shared/contract.ts";
import { cyclesOf, firstIdOf, isLatest } from "./shared/cycles.ts";
import { beforeRenewing } from "./shared/renewal.ts";

const plans = (context: Context) => context.records(ReadjustmentPlanSchema);
const batches = (context: Context) => context.records(LoteSchema);
const isActive = ({ situacao }: ReadjustmentPlanJson) => situacao !== "SITUACAO_INATIVO";
const isWaiting = ({ aplicadoEm, canceladoEm }: ItemLoteJson) => !aplicadoEm && !canceladoEm;

// The comma demands the permission first; the empty list is returned only if that does not throw.
guardRecords(LoteSchema, (context) => (context.demand("vendas.reajuste.consulta"), []));

// --- The plans

restoresOneDefault(ReadjustmentPlanSchema, "padrao");

/** Prepares a plan for storing: other plans are no longer the default, and an inactive plan loses its pending readjustments. */
function kept(context: Context, plan: ReadjustmentPlanJson = {}): ReadjustmentPlanJson {
  // The plan is already stored with its new flag when this runs, so it must be told apart from the
  // others by its id.
  if (plan.padrao) {
    for (const other of plans(context).list())
      if (other.padrao && other.id !== plan.id) plans(context).update(other.id!, { ...other, padrao: false });
  }
  // Activating the plan again does not bring these back: cancelled items stay cancelled, and the
  // contracts enter a new batch.
  if (!isActive(plan)) cancelWaiting(context, plan.id);
  // Whoever saves the plan last becomes its author, to whom the notices below go. Batches made
  // earlier hold a copy of the plan and keep the author they had.
  return { ...plan, userId: context.user.id, userName: context.user.name };
}

/** Cancels a plan's pending readjustments, for all of its contracts or one that has left it. */
function cancelWaiting(context: Context, planId: string | undefined, firstId?: string): void {
  const open = planId ? batches(context).list({ match: { planId } }) : [];
  for (const lote of open) {
    const { id = "", situacao, itens = [], plan } = lote;
    // Without `firstId` every waiting item is meant, with it only that contract's. Applied items
    // are left alone in both cases.
    const isGone = (item: ItemLoteJson) => isWaiting(item) && (!firstId || item.firstId === firstId);
    // A contract that names another plan now still belongs to a plan that chooses by criteria or
    // by hand, so its item stays there. If the whole plan is given up, `firstId` is missing and
    // such batches are cancelled too.
    if (situacao === "SITUACAO_CANCELADO" || !itens.some(isGone) || (firstId && isChosen(plan))) continue;
    const now = new Date().toISOString();
    // The batch itself is cancelled only if no applied item remains. With one item applied and two
    // waiting, the two are cancelled and the batch keeps its state.
    const isWhole = itens.every((item) => item.canceladoEm || isGone(item));
    batches(context).update(id, {
      ...lote,
      ...(isWhole && { situacao: "SITUACAO_CANCELADO", decidedAt: now, decidedBy: context.caller.user?.name }),
      itens: itens.map((item) => (isGone(item) ? { ...item, canceladoEm: now } : item)),
    });
    // The items are taken from the copy read before the update: they bear no cancellation date
    // there, and `withdraw` passes over those that do.
    withdraw(context, { id, itens: itens.filter(isGone) });
  }
}

/** Whether the plan chooses its contracts itself, by criteria or by hand, whatever plan they name. */
const isChosen = ({ abrangencia }: ReadjustmentPlanJson = {}) =>
  abrangencia === "ABRANGENCIA_CRITERIOS" || abrangencia === "ABRANGENCIA_MANUAL";

const defaultPlan = (context: Context): ReadjustmentPlanJson | undefined =>
  plans(context)
    .list()
    .find((plan) => plan.padrao && isActive(plan));

joinSales("readjustments", {
  of: [CONTRACT],
  // Contracts from a file follow the plan that the form proposes: their prices would never rise without one.
  complete: (context, order, before) => {
    // Importing a contract again does not count as new, so a plan that was removed meanwhile is
    // not put back.
    const isNew = order.importado && !before?.contract;
    // Any readjustment settings that come with the contract win, even if they name no plan.
    const plan = isNew && !order.contract?.readjustment ? defaultPlan(context) : undefined;
    return plan
      ? { ...order, contract: { ...order.contract, readjustment: { planId: plan.id, planName: plan.name } } }
      : order;
  },
  stored: (context, order, before) => {
    const planId = before?.contract?.readjustment?.planId;
    // Only a change in the latest cycle means that the contract has left its plan; editing an
    // older document cancels nothing. `cancelWaiting` then looks for the contract by its first
    // cycle, since its item may name another document.
    if (planId && planId !== order.contract?.readjustment?.planId && isLatest(order))
      cancelWaiting(context, planId, firstIdOf(order));
  },
});

rule(ReadjustmentPlanService.method.create, ({ readjustmentPlan }, context, generic) =>
  context.transaction(() => {
    // The generic method stores the plan first, which gives it an id; `kept` needs that id to
    // spare it, and the result is stored again. The transaction makes both one step.
    const { readjustmentPlan: made = {} } = generic({ readjustmentPlan });
    return { readjustmentPlan: plans(context).update(made.id!, kept(context, made)) };
  }),
);
rule(ReadjustmentPlanService.method.update, (request, context, generic) =>
  context.transaction(() => {
    const { readjustmentPlan: changed = {} } = generic(request);
    return { readjustmentPlan: plans(context).update(changed.id!, kept(context, changed)) };
  }),
);
rule(ReadjustmentPlanService.method.delete, (request, context, generic) =>
  context.transaction(() => {
    // Suspended contracts count as followers too, for `isInForce` includes them: they would be
    // without their plan on resuming.
    const followers = orders(context)
      .list({
        match: {
          tipo: CONTRACT,
          "contract.recurrenceCreatedId": undefined,
          "contract.readjustment.planId": request.id,
        },
      })
      .filter((order) => isLatest(order) && isInForce(order)).length;
    if (followers)
      throw invalid(
        `${countText(followers, "contrato segue", "contratos seguem")} este plano. Escolha outro plano nos contratos, ou marque este como "Inativo".`,
      );
    // The waiting items have to be cancelled while the request can still fail as a whole: if the
    // generic deletion is refused, the transaction undoes this too.
    cancelWaiting(context, request.id);
    return generic(request);
  }),
);
rule(ReadjustmentPlanService.method.getDefault, (_request, context) => ({
  readjustmentPlan: defaultPlan(context),
}));
rule(ReadjustmentPlanService.method.listIndices, (_request, context) => ({ indices: listIndexes(context) }));
rule(ReadjustmentPlanService.method.informaIndice, ({ indiceMes = {} }, context) => {
  typeIndex(context, indiceMes);
  return { indices: listIndexes(context) };
});

// --- Whom a plan covers

const refOf = ({ pessoa, contract }: PedidoJson) => ({
  personId: pessoa?.id ?? "",
  number: contract?.number ?? "",
  personName: pessoa?.nome ?? "",
});

/**
 * The contract's own status decides. Only where it has none does the state of the document count,
 * and then everything not cancelled is in force.
 */
const isInForce = ({ contract = {}, situacao }: PedidoJson) =>
  contract.status === "CONTRACT_STATUS_SUSPENDED" ||
  contract.status === "CONTRACT_STATUS_ACTIVE" ||
  (!contract.status && situacao !== "CANCELADO");

/** The latest cycles of all contracts in force, and the contracts with overdue payments. */
function running(context: Context): { contracts: PedidoJson[]; late: Set<string> } {
  const found = orders(context).list({ match: { tipo: CONTRACT, "contract.recurrenceCreatedId": undefined } });
  // Only days up to yesterday count: a payment due today is not late yet.
  const open = orders(context).list({
    match: { tipo: CONTRACT, situacao: "PENDENTE" },
    conditions: [{ fieldName: "contract.dueDate", fieldType: "DATE", operator: "LTE", value: addDays(today(), -1) }],
  });
  // Late contracts are noted by their first cycle, because the overdue document may be an older
  // one than the latest cycle listed here. Contracts free of charge are left out, as there is no
  // price to raise.
  return {
    contracts: found.filter((order) => isLatest(order) && isInForce(order) && !order.contract?.courtesy),
    late: new Set(open.filter(({ divida }) => Number(divida) > 0).map(firstIdOf)),
  };
}

/**
 * All criteria that are filled in must hold together; an empty one does not restrict. The cheap
 * ones come first, and `changeIn`, which works out the contract, is asked only for those that
 * remain.
 */
function meets(context: Context, plan: ReadjustmentPlanJson, order: PedidoJson, isLate: boolean): boolean {
  const {
    tags = [],
    clientesModo,
    gruposClientes = [],
    clientes = [],
    itensModo,
    itens = [],
    mesesSemReajuste = 0,
    valorMin = 0,
    valorMax = 0,
    situacoes = [],
  } = plan.criterios ?? {};
  // An entry matches by id or by name. An empty value matches nothing, so an order without a
  // customer does not meet a list with an incomplete entry.
  const has = (list: readonly { id?: string; name?: string }[], value = "") =>
    list.some(({ id, name }) => value && (id === value || name === value));
  // One common tag is enough.
  if (
    tags.length &&
    !order.tags?.some(({ id, value }: { id?: string; value?: string }) => has(tags, id) || has(tags, value))
  )
    return false;
  // The group is taken from the customer's record as it is now, not from the order; a customer who
  // is not found is in no group.
  if (
    clientesModo === "CLIENTES_MODO_GRUPOS" &&
    !has(gruposClientes, context.records(PersonSchema).find(order.pessoa?.id ?? "")?.grupoId)
  )
    return false;
  if (clientesModo === "CLIENTES_MODO_ESCOLHIDOS" && !has(clientes, order.pessoa?.id)) return false;
  if (itens.length && itensModo && itensModo !== "ITENS_MODO_QUALQUER") {
    const sold = new Set([
      ...(order.servicos ?? []).map(({ servicoId }) => servicoId),
      ...(order.produtos ?? []).map(({ produtoId }) => produtoId),
    ]);
    if (
      itensModo === "ITENS_MODO_TODOS" ? !itens.every(({ id }) => sold.has(id)) : !itens.some(({ id }) => sold.has(id))
    )
      return false;
  }
  // The interval counts from the last readjustment, else from the beginning of the contract, else
  // from the day the document was made.
  const since = dayOf(order.contract?.readjustmentApplied?.date ?? order.contract?.startDate ?? order.createdAt!);
  const { cycle } = changeIn(context, plan, order);
  // The start of the cycle that would rise is compared, not today. With 12 months since
  // 2025-03-10, a cycle from 2026-03-01 is too early and one from 2026-03-10 is accepted.
  if (mesesSemReajuste && addMonths(since, mesesSemReajuste) > cycle.start) return false;
  const value = fromCents(cycle.full);
  // Both limits are included, and 0 means no limit: from 100 to 200, contracts of exactly 100 and
  // 200 pass.
  if ((valorMin && value < valorMin) || (valorMax && value > valorMax)) return false;
  const isSuspended = order.contract?.status === "CONTRACT_STATUS_SUSPENDED";
  const states: SituacaoContratoJson[] = [
    isSuspended ? "SITUACAO_CONTRATO_SUSPENSO" : "SITUACAO_CONTRATO_ATIVO",
    ...(isLate ? ["SITUACAO_CONTRATO_EM_ATRASO" as const] : []),
  ];
  // An overdue contract has two states at once, active or suspended and in arrears, and one chosen
  // state is enough. Choosing "active" therefore includes active contracts that are late.
  return !situacoes.length || situacoes.some((state) => states.includes(state));
}

/** Contracts that are in a pending batch already, by their first cycle. */
const waitingIn = (context: Context): Map<string, string> =>
  new Map(
    batches(context)
      .list({ match: { situacao: ["SITUACAO_PENDENTE", "SITUACAO_APROVADO"] } })
      .flatMap(({ id = "", itens = [] }) => itens.filter(isWaiting).map(({ firstId = "" }) => [firstId, id] as const)),
  );

/** Whether its next cycle costs more already: the one that did was taken back, and comes anew. */
const isRaised = (context: Context, order: PedidoJson): boolean =>
  Boolean(
    context
      .records(ContractFactsSchema)
      .find(firstIdOf(order))
      ?.rises?.some(({ cycle = 0 }) => cycle > (order.contract?.renewalNumber ?? 0)),
  );

function covers(context: Context, plan: ReadjustmentPlanJson, order: PedidoJson, isLate: boolean): boolean {
  // Being left out goes before every other way of choosing, also before criteria that the contract
  // meets.
  if (isLeftOut(plan, refOf(order))) return false;
  const isSuspended = order.contract?.status === "CONTRACT_STATUS_SUSPENDED";
  // Suspended contracts enter only if the criteria name that state expressly. An empty list of
  // states, which otherwise restricts nothing, does not let them in.
  if (plan.abrangencia === "ABRANGENCIA_CRITERIOS")
    return (
      (!isSuspended || Boolean(plan.criterios?.situacoes?.includes("SITUACAO_CONTRATO_SUSPENSO"))) &&
      meets(context, plan, order, isLate)
    );
  if (isSuspended) return false;
  // Choosing by hand works by leaving out: whoever passed `isLeftOut` above belongs to the plan.
  if (plan.abrangencia === "ABRANGENCIA_MANUAL") return true;
  // A plan that is being simulated before it is saved has no id. Without this check it would match
  // every contract that names no plan, as undefined equals undefined.
  return Boolean(plan.id) && order.contract?.readjustment?.planId === plan.id;
}

/** Simulates a batch. */
function simulate(context: Context, plan: ReadjustmentPlanJson, { todos = false } = {}): SimulaResponseJson {
  // An inactive plan gives an empty result instead of an error, so the form can show it.
  const { contracts, late } = isActive(plan) ? running(context) : { contracts: [], late: new Set<string>() };
  const waiting = waitingIn(context);
  const itens: ItemLoteJson[] = [];
  const counted: ItemLoteJson[] = [];
  let [naoVencidos, emAtraso, emOutroLote, aviso] = [0, 0, 0, ""];
  for (const order of contracts) {
    const firstId = firstIdOf(order);
    // Contracts outside the plan appear in none of the counters. Each of the others is counted in
    // one at most.
    if (!covers(context, plan, order, late.has(firstId))) continue;
    // This is what keeps a contract from being raised twice: neither a waiting item nor a rise
    // agreed for a later cycle may exist already.
    if (waiting.has(firstId) || isRaised(context, order)) {
      emOutroLote++;
      continue;
    }
    if (plan.pularEmAtraso && late.has(firstId)) {
      emAtraso++;
      continue;
    }
    // Calculate only contracts that are due soon.
    const change =
      todos || isNear(plan, order, riseDay(context, plan, order)) ? changeIn(context, plan, order) : undefined;
    // The day is checked a second time with the real start of the cycle, which may lie later than
    // the day from `riseDay` that let the contract through above.
    const due = Boolean(change && isNear(plan, order, change.cycle.start));
    if (!due) naoVencidos++;
    if (!change || (!due && !todos)) continue;
    try {
      // The rise may be refused, and only a refusal is turned into a message: other errors are
      // faults of the program and go on to the caller. The first refusal ends the loop.
      const rise = riseOf(context, plan, order);
      const { pessoa, contract = {} } = order;
      const item: ItemLoteJson = {
        pedidoId: order.id,
        firstId,
        personId: pessoa?.id,
        personName: pessoa?.nome,
        number: contract.number,
        valorAtual: fromCents(change.cycle.full),
        valorNovo: fromCents(risenTotal(change, rise)),
        descricao: rise.descricao,
        percentual: rise.percentual,
        valorFixo: rise.valorFixo,
        proprio: rise.proprio,
        reajusteEm: startOf(change.cycle.start),
      };
      itens.push(item);
      if (due) counted.push(item);
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      aviso = failure.message;
      break;
    }
  }
  // A batch is calculated as a whole or not at all: the items finished before the refusal are
  // dropped, so nobody approves half a plan. The counters keep what was counted up to there.
  if (aviso) itens.length = counted.length = 0;
  return {
    quantidade: counted.length,
    valorAtual: sum(counted.map(({ valorAtual }) => valorAtual)),
    valorNovo: sum(counted.map(({ valorNovo }) => valorNovo)),
    itens,
    naoVencidos,
    emAtraso,
    emOutroLote,
    aviso,
  };
}

// Nothing is stored here, and the plan comes from the request, so changes can be tried before they
// are saved.
rule(ReadjustmentPlanService.method.simula, ({ readjustmentPlan = {}, todos }, context) =>
  simulate(context, readjustmentPlan, { todos }),
);

// --- Batches

const EMPTY = "LOTE_VAZIO";

function makeBatch(context: Context, plan: ReadjustmentPlanJson): LoteJson {
  const { itens = [], aviso, emOutroLote = 0, naoVencidos = 0 } = simulate(context, plan);
  // This has to come before the check for emptiness: a refusal also empties the items, and its
  // reason would be lost behind "LOTE_VAZIO".
  if (aviso) throw invalid(aviso);
  if (!itens.length) {
    const why = emOutroLote
      ? "Os contratos deste plano já estão em um lote aberto."
      : naoVencidos
        ? "Nenhum contrato deste plano completou o intervalo de reajuste."
        : "Nenhum contrato entra neste plano.";
    // The code lets the nightly run tell this ordinary result from a plan that is really stuck.
    throw new Refusal(409, EMPTY, why);
  }
  return context.transaction(() => {
    // The batch keeps its own copy of the plan. What is approved, calculated and written to
    // customers later follows this copy, even if the plan is edited in between.
    const lote = batches(context).create({
      planId: plan.id,
      planName: plan.name,
      plan,
      itens,
      situacao: plan.aprovacao ? "SITUACAO_PENDENTE" : "SITUACAO_APROVADO",
      userName: context.caller.user?.name ?? "Sistema",
      createdAt: new Date().toISOString(),
    });
    // Without approval the batch takes effect at once. Being in the same transaction, it is not
    // left behind as approved if a contract fails.
    if (!plan.aprovacao) return batches(context).update(lote.id!, { ...lote, itens: agree(context, lote) });
    // The author needs no notice of a batch he has just made himself. In the nightly run there is
    // no user, so he gets one.
    if (plan.userId && plan.userId !== context.caller.user?.id) {
      const title = `${plan.name}: reajuste espera aprovação`;
      const body = `${countText(itens.length, "contrato sobe", "contratos sobem")} assim que alguém aprovar o lote.`;
      notifyKeeper(context, { event: waits, title, body, actionUrl: "/contratos/reajustes" }, plan.userId);
    }
    return lote;
  });
}

rule(ReadjustmentPlanService.method.geraLote, ({ id = "" }, context) =>
  context.transaction(() => {
    const plan = plans(context).get(id);
    // `simulate` would only find nothing for an inactive plan; this gives the user the real
    // reason.
    if (!isActive(plan)) throw invalid("O plano está inativo.");
    return { lote: makeBatch(context, plan) };
  }),
);

/** Shows in pending batches from which day they would apply if approved now. */
rule(ReadjustmentPlanService.method.listLotes, ({ planId }, context) => ({
  lotes: batches(context)
    .list({
      match: { ...(planId && { planId }) },
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
      limit: 100,
    })
    .map((lote) =>
      lote.situacao === "SITUACAO_PENDENTE"
        ? { ...lote, itens: lote.itens?.map((item) => ({ ...item, reajusteEm: cycleFor(context, item)?.begins })) }
        : lote,
    ),
}));

/** The first cycle with the new price. One made while the batch was pending is included, unless it has begun or was partly paid. */
function cycleFor(
  context: Context,
  { pedidoId = "", reajusteEm }: ItemLoteJson,
): { order: PedidoJson; cycle: Cycle; begins: string } | undefined {
  const order = orders(context).find(pedidoId);
  if (!order) return undefined;
  const announced = dayOf(reajusteEm!);
  // The cycles are worked out up to the announced day, or up to today if the approval came later,
  // so that the cycle sought below is among them.
  const contract = contractOf(context, order, announced > today() ? announced : today());
  // A rise announced for 2026-05-01 and approved on 2026-05-10 does not reach back: if the May
  // cycle has its document and has begun, a monthly contract rises from 2026-06-01. An open cycle
  // still ahead is raised only while nothing is paid on it.
  const cycle = contract.cycles.find(({ state, start, orderId }) => {
    const made = contract.orders.find(({ id }) => id === orderId);
    return start >= announced && (state === "coming" || (state === "open" && start > today() && !paidCents(made!)));
  })!;
  return { order, cycle, begins: startOf(cycle.start) };
}

/** Applies the approved batch to its contracts, without those whose price somebody has raised himself while it waited. */
const agree = (context: Context, lote: LoteJson): ItemLoteJson[] | undefined =>
  lote.itens?.map((item) => {
    // Items already applied or cancelled come back unchanged, as do those whose order no longer
    // exists.
    const found = isWaiting(item) ? cycleFor(context, item) : undefined;
    if (!found) return item;
    const { order, cycle, begins } = found;
    // The day of the next rise is worked out anew. If it has moved past the announced one, the
    // price was raised meanwhile, and a second rise would come too early.
    if (riseDay(context, lote.plan ?? {}, order) > dayOf(item.reajusteEm!))
      return { ...item, canceladoEm: new Date().toISOString() };
    const { proprio: _, ...rise } = promisedRise(lote.plan ?? {}, item);
    // `batchId` ties the rise to its batch: `withdraw`, `comingRise` and `appliedIn` all find it
    // by that.
    const fact = { ...rise, cycle: cycle.number, batchId: lote.id, planName: lote.planName };
    const contract = settleContract(context, order, ({ facts }) => withRise(facts, fact));
    // The cycle has no document yet, so the item goes on waiting and can still be cancelled.
    // `beforeRenewing` marks it once the document is made.
    if (!cycle.orderId) return { ...item, reajusteEm: begins };
    const readjustmentApplied = appliedIn(contract, fact);
    // Documents already made for this cycle and later ones do not pass through `beforeRenewing`
    // any more, so they are given the readjustment here.
    for (const made of contract.orders)
      if ((made.contract?.renewalNumber ?? 0) >= cycle.number)
        changeOrder(
          context,
          made.id!,
          (stored) => ({ ...stored, contract: { ...stored.contract, readjustmentApplied } }),
          { right: null },
        );
    // With `aplicadoEm` set the item no longer waits, and the batch can no longer be cancelled as
    // a whole.
    return { ...item, reajusteEm: begins, aplicadoEm: begins };
  });

/** Cancels the readjustments of a batch that do not apply yet. */
function withdraw(context: Context, { id, itens = [] }: LoteJson): void {
  for (const item of itens.filter(isWaiting)) {
    const order = orders(context).find(item.pedidoId!);
    // A batch that was only pending has left no rise in the contract, and its facts are returned
    // as they are. Rises of other batches stay.
    if (order)
      settleContract(context, order, ({ facts }) =>
        facts.rises?.some(({ batchId }) => batchId === id)
          ? { ...facts, rises: facts.rises.filter(({ batchId }) => batchId !== id) }
          : facts,
      );
  }
}

/** The readjustment as stored in the cycle's document. */
function appliedIn({ facts, orders: made, cycles }: Contract, rise: ContractRiseJson): ContractReadjustmentAppliedJson {
  // The old price is found by working out the same cycle once more without the rise of this batch.
  // If a cycle costs 105 with it and 100 without, those are the new and the previous total;
  // earlier rises are contained in both.
  const [number, rises] = [rise.cycle ?? 0, facts.rises?.filter(({ batchId }) => batchId !== rise.batchId)];
  // The position in `cycles` is the number of the cycle, with the first contract at 0.
  const { start, full } = cycles[number]!;
  return {
    date: startOf(start),
    description: rise.descricao,
    previousTotal: fromCents(cyclesFrom({ ...facts, rises }, made, start)[number]!.full),
    newTotal: fromCents(full),
    planName: rise.planName,
  };
}

const decide = (context: Context, id: string, situacao: "SITUACAO_APROVADO" | "SITUACAO_CANCELADO"): LoteJson =>
  context.transaction(() => {
    const lote = batches(context).get(id);
    // Approving or cancelling a second time changes nothing, so a repeated click does not raise
    // prices twice.
    if (lote.situacao === situacao) return lote;
    // One applied item is enough to close the batch to any further decision.
    const isOver = lote.situacao === "SITUACAO_CANCELADO" || lote.itens?.some(({ aplicadoEm }) => aplicadoEm);
    if (isOver)
      throw invalid(
        lote.situacao === "SITUACAO_CANCELADO"
          ? "Este lote foi cancelado."
          : "Contratos deste lote já foram reajustados.",
      );
    // The items get no cancellation date of their own here: the state of the batch is enough, as
    // `waitingIn` and `sendNotices` look only at batches in other states.
    if (situacao === "SITUACAO_CANCELADO") withdraw(context, lote);
    return batches(context).update(id, {
      ...lote,
      situacao,
      itens: situacao === "SITUACAO_APROVADO" ? agree(context, lote) : lote.itens,
      decidedAt: new Date().toISOString(),
      decidedBy: context.user.name,
    });
  });

rule(ReadjustmentPlanService.method.approveLote, async ({ id = "" }, context) => {
  // The decision has its own transaction, finished before any notice goes out: a failure in
  // sending does not undo the approval.
  decide(context, id, "SITUACAO_APROVADO");
  // Send due notices at once: the batch may have been pending for long.
  await sendNotices(new Context(context.store, { orgId: context.orgId }));
  // Read again, because sending has marked items as notified since the decision.
  return { lote: batches(context).get(id) };
});
rule(ReadjustmentPlanService.method.cancelLote, ({ id = "" }, context) => ({
  lote: decide(context, id, "SITUACAO_CANCELADO"),
}));

/** Marks a readjustment as applied when its first cycle is made. If the user has chosen the register's prices, those count. */
beforeRenewing((context, next, last, byCatalogue) => {
  // The stored facts are looked at first, so that a contract without agreed rises is not worked
  // out at each renewal.
  const agreed = context.records(ContractFactsSchema).find(firstIdOf(last));
  if (last.tipo !== CONTRACT || !agreed?.rises?.length) return next;
  const contract = contractOf(context, last);
  // If several rises fall on the same cycle, the one agreed last counts.
  const rise = contract.facts.rises?.findLast(({ cycle }) => cycle === next.contract!.renewalNumber);
  if (!rise) return next;
  const lote = batches(context).find(rise.batchId!);
  const isIt = (item: ItemLoteJson) => item.firstId === firstIdOf(last) && isWaiting(item);
  // The item is marked even if the register's prices are used: its cycle has come, and it must not
  // go on waiting.
  if (lote?.itens?.some(isIt))
    batches(context).update(lote.id!, {
      ...lote,
      itens: lote.itens.map((item) => (isIt(item) ? { ...item, aplicadoEm: next.contract!.previousDueDate } : item)),
    });
  return byCatalogue
    ? next
    : { ...next, contract: { ...next.contract, readjustmentApplied: appliedIn(contract, rise) } };
});

// --- Notices

/** The coming readjustment of a contract, as it applies now; nothing if the contract has ended. */
function comingRise(
  context: Context,
  lote: LoteJson,
  item: ItemLoteJson,
): { order: PedidoJson; applied: ContractReadjustmentAppliedJson; days: number } | undefined {
  const made = orders(context).find(item.pedidoId!);
  // The item names the document that was the latest when the batch was made. The contract may have
  // been renewed since, so its present last cycle is looked up.
  const order = made && cyclesOf(context, made).findLast(isLatest);
  if (!order || !isInForce(order) || order.contract?.status === "CONTRACT_STATUS_SUSPENDED") return undefined;
  const own = order.contract?.readjustment;
  // The settings of the contract itself are weighed together with those of the batch's plan. With
  // no days of notice the customer is not written to.
  const days = effectiveReadjustment({ ...lote.plan, situacao: "SITUACAO_ATIVO" }, own)!.noticeDays;
  if (!days) return undefined;
  // The sorted second entry is the later day. On 2026-04-01 with 30 days and a rise on 2026-06-10,
  // the contract is worked out to 2026-06-10 rather than 2026-05-01, or the cycle would be
  // missing.
  const until = [addDays(today(), days), dayOf(item.reajusteEm!)].sort()[1]!;
  const contract = contractOf(context, order, until);
  // A withdrawn rise is gone from the facts, so a cancelled readjustment yields no notice here.
  const rise = contract.facts.rises?.find(({ batchId }) => batchId === lote.id);
  if (!rise || !contract.cycles[rise.cycle ?? 0]) return undefined;
  const applied = appliedIn(contract, rise);
  // Somebody has raised the price himself meanwhile.
  return applied.newTotal === applied.previousTotal ? undefined : { order, applied, days };
}

async function tell(
  context: Context,
  { id, plan = {} }: LoteJson,
  item: ItemLoteJson,
  { order, applied }: { order: PedidoJson; applied: ContractReadjustmentAppliedJson },
): Promise<{ sent: number; problems: string[] }> {
  const { pessoa, descontoValor, contract } = order;
  // Prices rise, and his discount stays: the totals differ by more than the plan says.
  const isBefore = toCents(descontoValor) > 0 && !contract?.adjustmentsThisCycleOnly;
  const result = { sent: 0, problems: [] as string[] };
  // The amounts and the day come from the contract as worked out now, not from the item, which
  // holds what was calculated when the batch was made.
  const values = {
    "contrato.numero": item.number ?? "",
    "contrato.valor_atual": formataDinheiro(applied.previousTotal),
    "contrato.valor_novo": formataDinheiro(applied.newTotal),
    "contrato.reajuste": `${item.descricao ?? ""}${isBefore ? " antes do desconto" : ""}`,
    "contrato.data": dayText(dayOf(applied.date!)),
    "cliente.nome": pessoa?.nome ?? "",
    "empresa.nome": companyName(context.orgs.find(context.orgId)),
  };
  const contacts = context.records(PersonSchema).find(pessoa?.id ?? "")?.contacts ?? [];
  // A plan without chosen channels writes by e-mail.
  for (const canal of plan.canais?.length ? plan.canais : ["CANAL_EMAIL" as const]) {
    const isMail = canal !== "CANAL_WHATSAPP";
    const channel: ChannelJson = isMail ? "CHANNEL_EMAIL" : automaticWhatsApp(context, plan.whatsappIntegrationId);
    // The address kept for the customer, or the one in the order, goes first; his other contacts
    // help out only if that gives nothing.
    const to = isMail
      ? addressNow(context, pessoa?.id, "email", pessoa?.email) || contacts.find(({ email }) => email)?.email
      : addressNow(context, pessoa?.id, "phone", pessoa?.telefone) || messagePhone(contacts);
    // A missing address is noted, and the next channel is still tried.
    if (!to) {
      result.problems.push(isMail ? "sem e-mail" : "sem telefone");
      continue;
    }
    try {
      const template = await templateFor(context, {
        eventType: "vendas.contrato.aviso_reajuste",
        channel,
        id: isMail ? plan.emailTemplateId : plan.whatsappTemplateId,
        integrationId: isMail ? plan.emailIntegrationId : plan.whatsappIntegrationId,
      });
      // The plan's own choice of integration goes before that of the template.
      const integrationId = (isMail ? plan.emailIntegrationId : plan.whatsappIntegrationId) || template.integrationId;
      // The field `reajuste` holds the batch and the first cycle, separated by a space. The check
      // before sending splits it there, so the form must stay the same in both places.
      sendInTurn(context, [
        {
          channel,
          type: "MESSAGE_TYPE_NOTICE",
          participantIds: [to],
          ...wordsBy(template, channel, values),
          integrationId,
          documentId: order.id,
          customFields: { ...approvedBy(template).customFields, reajuste: `${id} ${item.firstId}` },
        },
      ]);
      // This counts messages handed over for sending, not messages that have arrived.
      result.sent++;
    } catch (failure) {
      // A refusal concerns one channel only: it is kept as a problem for the author, and the
      // others go on.
      if (!(failure instanceof Refusal)) throw failure;
      result.problems.push(failure.message);
    }
  }
  return result;
}

// By WhatsApp hundreds of them take hours: a batch that was wrong is cancelled meanwhile.
lookAgain((context, { customFields }) => {
  // Other messages do not bear this field, and returning undefined lets them pass.
  const [id = "", firstId] = customFields?.reajuste?.split(" ") ?? [];
  if (!id) return undefined;
  const lote = batches(context).find(id);
  const item = lote?.itens?.find((one) => one.firstId === firstId);
  // Everything that can end a rise is asked again: the state of the batch, the item, and through
  // `comingRise` the contract and its price. The text returned otherwise is the reason why the
  // message is not sent.
  const isValid =
    lote?.situacao === "SITUACAO_APROVADO" && item && !item.canceladoEm && comingRise(context, lote, item);
  return isValid ? undefined : "O reajuste deixou de valer antes do envio.";
});

const untold = defineEvent({
  key: "vendas.contrato.reajuste_sem_aviso",
  name: "Clientes sem aviso de reajuste",
  description: "O aviso de um reajuste não chegou a todos os clientes",
  group: "vendas",
  permission: "vendas.reajuste.consulta",
});
const UNTOLD = "gateway.UntoldRise";

/** Notifies the plan's author of customers who could not be told, once for each. The notice is tried again each day until their price rises. */
function tellUntold(context: Context, lote: LoteJson, failed: ReadonlyMap<string, string>): void {
  // The key holds the batch too, so a customer who cannot be reached is reported again with his
  // next readjustment.
  const keyOf = (firstId: string) => `${lote.id}/${firstId}`;
  const news = [...failed].filter(([firstId]) => !context.store.get(UNTOLD, context.orgId, keyOf(firstId)));
  if (!news.length) return;
  for (const [firstId] of news) context.store.put(UNTOLD, context.orgId, { id: keyOf(firstId), data: {} });
  const title = `${lote.planName}: ${countText(news.length, "cliente não foi avisado", "clientes não foram avisados")} do reajuste`;
  // The title counts all customers, while the text names the first ten at most.
  const body = news
    .map(([, text]) => text)
    .slice(0, 10)
    .join("\n");
  notifyKeeper(context, { event: untold, title, body, actionUrl: "/contratos/reajustes" }, lote.plan?.userId);
}

/** The notice that the customer of a contract gets today, if any: once in time, and again on the day itself if the plan says so. */
function noticeDue(context: Context, lote: LoteJson, item: ItemLoteJson) {
  const { lembrete } = lote.plan ?? {};
  // An applied item stays open through its first day, because the reminder goes out on that very
  // day. One not yet applied is finished after the first notice, unless the plan wants a reminder.
  const isOver = item.aplicadoEm ? dayOf(item.aplicadoEm) < today() : item.avisadoEm && !lembrete;
  const coming = isOver ? undefined : comingRise(context, lote, item);
  if (!coming) return undefined;
  const day = dayOf(coming.applied.date!);
  if (day < today()) return undefined;
  const now = new Date().toISOString();
  // With 30 days of notice, a rise on 2026-06-10 is announced from 2026-05-11 on. If the batch was
  // approved later than that, the notice goes out on the next run, up to the day itself.
  if (!item.avisadoEm && addDays(day, -coming.days) <= today()) return { coming, mark: { avisadoEm: now } };
  // A customer first told on the day of the rise gets no reminder as well: the first notice must
  // be from an earlier day.
  const isToldBefore = item.avisadoEm && dayOf(item.avisadoEm) < day;
  if (lembrete && isToldBefore && !item.lembradoEm && day === today()) return { coming, mark: { lembradoEm: now } };
  return undefined;
}

/** Sends all notices that are due. */
async function sendNotices(clock: Context): Promise<void> {
  for (const lote of batches(clock).list({ match: { situacao: "SITUACAO_APROVADO" } })) {
    const plan = lote.plan ?? {};
    // The messages are sent in the name of the plan's keeper, for the clock has no user of its
    // own.
    const context = new Context(clock.store, { user: keeperOf(clock, plan.userId), orgId: clock.orgId });
    const failed = new Map<string, string>();
    let end = performance.now() + PORTION_MS;
    // Only the ids are taken from this list, which grows old while messages are sent; everything
    // else is read anew for each contract.
    for (const { firstId = "" } of lote.itens ?? []) {
      if (performance.now() > end) {
        // Thousands of contracts are looked at: others work between.
        await breath();
        end = performance.now() + PORTION_MS;
      }
      // Read the batch again: it may have been cancelled, or this customer notified, while the last notice was sent.
      const now = batches(context).get(lote.id!);
      const item = now.itens?.find((one) => one.firstId === firstId);
      if (now.situacao !== "SITUACAO_APROVADO" || !item || item.canceladoEm) continue;
      const notice = noticeDue(context, now, item);
      if (!notice) continue;
      // Mark it before sending, so that a stop in between does not lead to a second notice.
      const keep = (marked: ItemLoteJson) => {
        // The batch is read once more for each mark. Writing back the copy from before `tell`
        // would undo what others changed while it waited.
        const stored = batches(context).get(lote.id!);
        const itens = stored.itens!.map((other) => (other.firstId === firstId ? { ...other, ...marked } : other));
        batches(context).update(lote.id!, { ...stored, itens });
      };
      keep(notice.mark);
      const { sent, problems } = await tell(context, now, item, notice.coming);
      // If no channel worked, the marks return to their former values, and the next run tries
      // again. If one of two did, the mark stays, or the customer would get the same message
      // twice.
      if (!sent) keep({ avisadoEm: item.avisadoEm, lembradoEm: item.lembradoEm });
      // Problems are reported even if another channel reached the customer. A reason that applies
      // to both channels is named once.
      if (problems.length)
        failed.set(firstId, `${item.personName}, contrato nº ${item.number}: ${[...new Set(problems)].join(", ")}`);
    }
    // Reported after the whole batch, so that the author gets one notice for all customers and not
    // one for each.
    tellUntold(context, lote, failed);
  }
}

const stopped = defineEvent({
  key: "vendas.contrato.reajuste_parado",
  name: "Reajuste de contratos parado",
  description: "Contratos completaram o intervalo, e falta algo para calcular o reajuste",
  group: "vendas",
  permission: "vendas.reajuste.consulta",
});
/**
 * `makeBatch` above uses this event; that works because it runs only after the whole module has
 * been loaded.
 */
const waits = defineEvent({
  key: "vendas.contrato.reajuste_espera",
  name: "Reajuste de contratos espera aprovação",
  description: "Um lote de reajuste foi gerado e só vale depois de aprovado",
  group: "vendas",
  permission: "vendas.reajuste.consulta",
});
const TOLD = "gateway.ReadjustmentStopped";

/** Notifies the plan's author of contracts that could not be raised, once for each reason. */
function tellStopped(clock: Context, plan: ReadjustmentPlanJson, body: string): void {
  // Only the last reason is remembered for each plan: the same one night after night is told once,
  // and a different one is told again.
  if (!plan.userId || clock.store.get(TOLD, clock.orgId, plan.id!)?.data.body === body) return;
  clock.store.put(TOLD, clock.orgId, { id: plan.id!, data: { body } });
  const title = `${plan.name}: reajuste parado`;
  notifyKeeper(clock, { event: stopped, title, body, actionUrl: "/contratos/reajustes" }, plan.userId);
}

/** Puts contracts whose interval ends soon into a batch of their plan, each night before new cycles are made. */
export async function readjustByPlan(clock: Context): Promise<void> {
  // A plan that is refused does not keep the others from their batches; any other error ends the
  // run.
  await inPortions(plans(clock).list().filter(isActive), (plan) => {
    try {
      makeBatch(clock, plan);
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      if (failure.code !== EMPTY) tellStopped(clock, plan, failure.message);
    }
  });
  // This follows the batches, so that those needing no approval can be announced in the same run.
  await noticesOfDay(clock);
}

/** Customers are written to from this hour on, and not at midnight. */
const HOUR = 9;
const NOTICES = "gateway.ReadjustmentNotices";

async function noticesOfDay(clock: Context): Promise<void> {
  const { store, orgId } = clock;
  // The nightly run usually ends here; the check made each minute then starts the notices at the
  // proper hour.
  if (!isTimeFor(HOUR)) return;
  // The day is noted before sending, which may take longer than a minute: otherwise the next check
  // would start a second round beside the first.
  store.put(NOTICES, orgId, { id: "day", data: { day: today() } });
  await sendNotices(clock);
}

everyMinute((store) =>
  forEachCompany(store, async (clock) => {
    // The stored day makes this cheap: once the notices of a day have begun, the remaining minutes
    // only read one entry for each company.
    if (store.get(NOTICES, clock.orgId, "day")?.data.day !== today()) await noticesOfDay(clock);
  }),
);
