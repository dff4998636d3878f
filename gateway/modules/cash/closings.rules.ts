/*
 * Answers the requests about till closings: counting a turn, accepting or rejecting it, correcting
 * a counted amount, and printing or summing up the results. Decisions and corrections go through
 * pendingClosing, here or in the functions called, so a closing that was already decided is
 * refused. Amounts are added up in cents and turned back for the answer. The summaries first sort
 * movements into entries and exits with sortMovements; the summary of a period then takes out
 * opening change that would count twice. Lowering somebody else's count or rejecting their closing
 * also sends notices.
 */
import {
  ApuracaoSchema,
  FechamentoCaixaService,
  type FechamentoCaixaJson,
  type FechamentoCaixaRapidoRequestJson,
  type ResumoGeralLancamentoJson,
  type ResumoGeralTotalJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { shortageOf } from "../../../src/modules/cash/shared/closings.ts";
import { countedKinds, line, modalityText } from "../../../src/modules/cash/shared/counting.ts";
import { demandSeen } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { audienceOf, defineEvent, events, notify } from "../../core/notifications.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { acceptClosing } from "./acceptance.ts";
import { closeTurn, pendingClosing, rejectClosing } from "./closings.ts";
import { bounded, during } from "./shared/balances.ts";
import { compare, withLines } from "./shared/counted.ts";
import { cashLine, closings, inHand, mustHold } from "./shared/drawer.ts";
import { EXPLAINED, isOtherKind } from "./shared/explained.ts";
import { pixShown } from "./shared/shownByBank.ts";
import { drawerOf, leftTurns, turnIds, turns } from "./shared/turns.ts";

const { method } = FechamentoCaixaService;

// Turns the list of counted lines into one field per counted kind; a kind that was not sent stays
// undefined. No turnoId is passed on, so closeTurn takes the caller's own open turn.
rule(method.create, ({ fechamentoCaixa: { apuracoes = [], obs } = {} }, context) => {
  const counted: FechamentoCaixaRapidoRequestJson = {};
  for (const { field, modalidade } of countedKinds)
    counted[field] = apuracoes.find((entry) => entry.modalidade === modalidade)?.informado;
  return { fechamentoCaixa: closeTurn(context, counted, obs) };
});

/** With the Pix that nobody has counted, though the bank shows it: accepted, it is no loss. */
function withPixShown(context: Context, closing: FechamentoCaixaJson): FechamentoCaixaJson {
  // The bank is consulted for pending closings only; a decided one is returned as stored. With
  // nothing shown, the field pixNoBanco is left out altogether.
  const shown = closing.situacao === "PENDENTE" ? pixShown(context, closing) : 0;
  return shown ? { ...closing, pixNoBanco: fromCents(shown) } : closing;
}

rule(method.get, (request, context, generic) => ({
  fechamentoCaixa: withPixShown(context, generic(request).fechamentoCaixa!),
}));

// The isForgotten mark is taken out of the turn and answered beside it as esquecido, together with
// the cash that should lie in the drawer of that turn.
rule(method.caixasDeixados, (_request, context) => ({
  caixas: leftTurns(context).map(({ isForgotten: esquecido, ...turno }) => ({
    turno,
    dinheiro: fromCents(mustHold(context, drawerOf(turno))),
    esquecido,
  })),
}));

// Returns the text that tells what a leaving user still has in the tills. An open turn is
// mentioned even without cash, as it still has to be closed; an empty text means that nothing is
// left behind.
leavesBehind((context, userId) => {
  const cash = mustHold(context, userId);
  const money = formataDinheiro(fromCents(cash));
  if (turns(context).exists({ match: { aberto: true, operadorId: userId } }))
    return `${cash > 0 ? `${money} em dinheiro no` : "o"} caixa aberto, que passa a ser fechado em "Fechamentos de caixa" por quem aceita fechamentos`;
  return cash > 0
    ? `${money} em dinheiro na gaveta, que não tem mais dono: o próximo caixa pode ser aberto com ele`
    : "";
});

rule(method.delete, () => {
  throw invalid("Fechamentos de caixa não são excluídos. Rejeite o fechamento, e o período volta a ser contado.");
});

/**
 * What was counted, as pairs of payment type and cents, in the form in which the stored closing
 * and the one the caller saw are compared.
 */
const countedOf = ({ apuracoes = [] }: FechamentoCaixaJson) =>
  apuracoes.map(({ modalidade, informado }) => [modalidade, toCents(informado)]);

rule(method.aceita, ({ id = "", realizarSangria, caixaDestinoId = "", lancaFalta, visto }, context) => {
  // Throws if the closing was decided meanwhile, before the comparison with what the caller saw.
  const stored = pendingClosing(context, id);
  const what = `O fechamento nº ${stored.numero}`;
  // The comparison takes place only if the caller sent what was on the screen; without visto the
  // acceptance goes on directly.
  if (visto)
    demandSeen(stored, visto, countedOf, {
      what,
      now: `${formataDinheiro(stored.informado)} contados, diferença de ${formataDinheiro(stored.diferenca)}`,
    });
  // Somebody may have paid something with the counted money since: so much less leaves the till.
  if (visto && realizarSangria)
    demandSeen(stored, visto, ({ trocoMantido }) => toCents(trocoMantido), {
      what,
      now: `${formataDinheiro(fromCents(inHand(stored)))} para retirar`,
    });
  // The destination is undefined when no withdrawal was asked for, and an empty text when one was
  // asked for without naming a till; keep the two apart.
  return {
    fechamentoCaixa: acceptClosing(context, id, {
      destination: realizarSangria ? caixaDestinoId : undefined,
      postShortage: lancaFalta,
    }),
  };
});

const rejected = defineEvent({
  key: "financeiro.fechamento.rejeitado",
  name: "Fechamentos de caixa rejeitados",
  description: "Um fechamento seu foi rejeitado, e o caixa precisa ser contado de novo",
  group: "financeiro",
});

rule(method.rejeita, ({ id = "", motivo = "" }, context) => {
  const fechamentoCaixa = rejectClosing(context, id, motivo);
  const { numero, operadorId } = fechamentoCaixa;
  // Whoever rejects their own closing knows it already and gets no notice.
  if (operadorId && operadorId !== context.user.id) {
    // A full stop at the end of the reason is cut, since one is added here: "Faltou contar." would
    // otherwise end in two.
    const body = `${fechamentoCaixa.motivo?.replace(/\.$/, "")}. O período volta a ser contado no próximo fechamento.`;
    notify(context, { event: rejected, title: `Fechamento de caixa nº ${numero} rejeitado`, body }, [operadorId]);
  }
  return { fechamentoCaixa };
});

const lowered = defineEvent({
  key: "financeiro.fechamento.contagem",
  name: "Contagens suas que um colega baixou",
  description: "Quem confere um fechamento seu diz que foi contado menos do que você informou",
  group: "financeiro",
});
/**
 * The same permission that closeTurn demands for counting a turn left open by somebody else.
 */
const DECIDES = "financeiro.fechamento_caixa.aceita";
const loweredByOthers = defineEvent({
  key: "financeiro.fechamento.contagens",
  name: "Contagens de caixa que um colega baixou",
  description: "Quem confere fechamentos diz que foi contado menos do que o operador informou: só no resumo da semana",
  group: "financeiro",
  permission: DECIDES,
});

/** Whoever checks a count and says that there was less could have taken the rest, for which its operator answers. */
function tellLess(
  context: Context,
  { numero, operadorId, operadorNome }: FechamentoCaixaJson,
  change: string,
  amount: Cents,
): void {
  const { user } = context;
  // Operators who correct their own count cause no notice at all.
  if (operadorId === user.id) return;
  const title = `${user.name} baixou a sua contagem no fechamento de caixa nº ${numero}`;
  const body = `${change}. Se você contou certo, fale agora com quem cuida dos caixas.`;
  if (operadorId) notify(context, { event: lowered, title, body }, [operadorId]);
  // The operator has just received the personal notice and is taken out of the wider audience, so
  // as not to hear of it twice.
  const others = audienceOf(context, events.get(loweredByOthers)!).flatMap((one) =>
    one.id === operadorId ? [] : one.id!,
  );
  // Gathers these corrections instead of sending one notice for each. No count reaches Infinity,
  // and a single correction is enough for the week.
  countOfDay(
    context,
    loweredByOthers,
    {
      about: "contagens",
      names: [`${operadorNome}, ${change}`],
      // One correction names the closing by its number; three are told as "de caixas 3 vezes".
      titleOf: (count) =>
        `${user.name} baixou a contagem ${count === 1 ? `do fechamento de caixa nº ${numero}` : `de caixas ${count} vezes`}`,
      amount,
      callsFrom: Infinity,
      leastOfWeek: 1,
    },
    others,
  );
}

rule(method.updateApuracao, ({ fechamentoCaixaId = "", id = "", apuracao = {}, updateMask }, context) =>
  context.transaction(() => {
    // Reading, storing and notifying share one transaction, so the closing cannot be corrected
    // once it has been decided.
    const closing = pendingClosing(context, fechamentoCaixaId);
    const entry = closing.apuracoes?.find((candidate) => candidate.id === id);
    if (!entry) throw notFound("Este fechamento não tem a modalidade escolhida.");
    // The update mask is applied to the stored line, but only the counted amount is taken from the
    // result: the payment type and the amount from the books stay as they were.
    const { informado } = changed(ApuracaoSchema, entry, apuracao, updateMask);
    const counted = line(entry.modalidade!, toCents(entry.apurado), toCents(informado));
    const changedClosing = withLines(
      closing,
      closing.apuracoes!.map((other) => (other === entry ? counted : other)),
    );
    // Kinds that the operator counts are compared with the books again, which works out the
    // closing anew; for the others, replacing the line is enough.
    const isCounted = countedKinds.some(({ modalidade }) => modalidade === entry.modalidade);
    const next = closings(context).update(
      fechamentoCaixaId,
      isCounted ? compare(context, changedClosing) : changedClosing,
    );
    // Positive only if the count went down: from 150.00 to 120.00 gives 3000 cents and a notice,
    // while a higher count goes through without one.
    const less = toCents(entry.informado) - toCents(informado);
    if (less > 0) {
      const [was, is] = [entry.informado, informado].map((value) => formataDinheiro(value));
      tellLess(context, closing, `${modalityText(entry.modalidade)}: ${was} → ${is}`, less);
    }
    // What is neither in the books nor counted has no line any more.
    return { apuracao: next.apuracoes!.find((other) => other.id === id) ?? line(entry.modalidade!, 0, 0) };
  }),
);

rule(method.valeDiferenca, async ({ id = "" }, context) => {
  // The Pix shown by the bank is added before the shortage is worked out, so a pending closing is
  // judged with it.
  const closing = withPixShown(context, closings(context).get(id));
  // A rejected turn is counted again: with two signatures one shortage would be owed twice.
  if (closing.situacao === "REJEITADO")
    throw invalid(`O fechamento nº ${closing.numero} foi rejeitado. O vale sai com a nova contagem.`);
  const falta = shortageOf(closing);
  // No shortage means nothing to sign for, so an exact count or a surplus is refused.
  if (!falta) throw invalid("O vale só pode ser impresso quando há diferença negativa (falta) no caixa.");
  return {
    response: await reportAnswer(context, {
      modulo: "fechamento_caixa_vale",
      data: { ...closing, falta },
    }),
  };
});

rule(method.report, async ({ tipoRelatorio, listFechamentoCaixaRequest = {} }, context) => {
  // Chosen ids may come beside the filter or inside it; both lists are joined, so neither replaces
  // the other.
  const { filter = {}, ids = [] } = listFechamentoCaixaRequest;
  return {
    response: await reportAnswer(context, {
      modulo: "fechamento_caixa_relatorio",
      name: tipoRelatorio,
      filter: { ...filter, ids: [...(filter.ids ?? []), ...ids] },
    }),
  };
});

/** Adds up amounts and counts by payment type, the largest first. */
function byType(movements: readonly { type: string; amount: Cents }[]): ResumoGeralTotalJson[] {
  // Adds up in cents and converts once per group, so rounding does not pile up.
  const groups = Map.groupBy(movements, ({ type }) => type);
  const totals = [...groups].map(([modalidade, own]) => ({
    modalidade,
    quantidade: own.length,
    valor: fromCents(own.reduce((total, { amount }) => total + amount, 0)),
  }));
  // A type whose amounts cancel out, such as 5000 and -5000 cents, is left out, although it had
  // movements.
  return totals.filter(({ valor }) => valor !== 0).toSorted((a, b) => b.valor - a.valor);
}

/**
 * A movement with its side already decided: the amount is in cents and negative where it reduces
 * that side.
 */
interface Sorted {
  amount: Cents;
  type: string;
  movement: MovimentoCaixaJson;
}

/** Sorts movements into entries and exits, with positive amounts; a reversal counts against its own side. */
function sortMovements(movements: Iterable<MovimentoCaixaJson>): { entries: Sorted[]; exits: Sorted[] } {
  const [entries, exits]: Sorted[][] = [[], []];
  for (const movement of movements) {
    const cents = toCents(movement.valor);
    // These reduce the entries instead of counting as exits: change returned by a rejected closing, if another turn had
    // taken it already; and sales on credit that were paid in the same turn or changed to another payment type, which came
    // in once.
    const isEntry =
      movement.source === "ABERTURA" ||
      isOtherKind(movement) ||
      movement.source === "RECEBIVEL" ||
      (movement.reversesId ? cents < 0 : cents > 0);
    // Exits change sign. A payment of -3000 cents becomes an exit of 3000; its reversal of +3000
    // has reversesId, so it stays among the exits as -3000 and the two cancel out. The reversal of
    // a receipt likewise becomes a negative entry.
    (isEntry ? entries : exits).push({
      amount: isEntry ? cents : -cents,
      type: movement.tipoPagamento ?? "",
      movement,
    });
  }
  return { entries, exits };
}

/**
 * Takes several ids, because turnIds can give more than one for a turn.
 */
const inTurns = (context: Context, turnoId: string[]) =>
  context.records(MovimentoCaixaSchema).iterate({ match: { turnoId } });

rule(method.formasFechamento, ({ id = "" }, context) => {
  // Receipts listed in recebidasFora are fetched by their own ids and added to the movements found
  // by turn.
  const { turnoId = "", recebidasFora = [] } = closings(context).get(id);
  const beside = context.records(MovimentoCaixaSchema).list({
    match: { id: recebidasFora.map(({ movimentoCaixaId }) => movimentoCaixaId!) },
  });
  const { entries, exits } = sortMovements([...inTurns(context, turnIds(turns(context).get(turnoId))), ...beside]);
  // Withdrawals here are those made during the turn; what the closing itself takes out has the
  // source FECHAMENTO and is not included, unlike in the summary of a period.
  return {
    formasPagamento: byType(entries),
    sangriasPorModalidade: byType(exits.filter(({ movement }) => movement.source === "SANGRIA")),
  };
});

/** Cash that a turn took over from what lay in its drawer. */
const keptBy = (context: Context, turnoId: string): Cents =>
  -toCents(
    context
      .records(MovimentoCaixaSchema)
      .sum("valor", { match: { source: "ABERTURA", sourceId: turnoId, turnoId: "" } }),
  );

/**
 * Counts opening change only once, if several turns have used it one after the other. A rejected closing has returned its
 * change already.
 */
function withChangeOnce(context: Context, entries: Sorted[], exits: Sorted[], start: string): Sorted[] {
  // Picks the change that a turn was opened with, which names the turn as its own source. Change
  // returned by a rejected closing names the closing instead and is no opening.
  const openings = entries.filter(
    ({ movement: { source, sourceId, turnoId } }) => source === "ABERTURA" && sourceId === turnoId,
  );
  if (!openings.length) return entries;
  // Net cash of each turn within the period: entries add and exits subtract, other payment types
  // are ignored.
  const cash = new Map<string, Cents>();
  for (const [list, sign] of [
    [entries, 1],
    [exits, -1],
  ] as const) {
    for (const {
      type,
      amount,
      movement: { turnoId = "" },
    } of list)
      if (type === "DINHEIRO") cash.set(turnoId, (cash.get(turnoId) ?? 0) + sign * amount);
  }
  /** By operator: what turns have left in the drawer, and what rejected closings have returned. */
  const drawers = new Map<string, { left: Cents; givenBack: Cents }>();
  // Amount to take off each opening, by the id of its movement.
  const repeated = new Map<string, Cents>();
  /** Change of each turn that lay in the drawer before, as far as it is not told apart yet. */
  const kept = new Map<string, Cents>();
  // Rejected closings are needed too, as they return change to the drawer. The list starts with
  // the period and has no upper limit.
  const ended = closings(context).list({
    conditions: bounded("dataHoraFinal", ["GTE", start]),
  });
  const steps = [
    // What a closing takes into its turn comes before its end.
    ...openings.map((opening) => ({
      at: opening.movement.createdAt!,
      turnoId: opening.movement.turnoId!,
      closing: undefined,
      opening,
    })),
    ...ended.map((closing) => ({
      at: closing.dataHoraFinal!,
      turnoId: closing.turnoId!,
      closing,
      opening: undefined,
    })),
  ];
  // Follows the drawers through time. ISO times sort correctly as text, and the sort is stable, so
  // at the same moment openings stay ahead of closings, as listed above.
  for (const { turnoId, closing, opening } of steps.toSorted((a, b) => a.at.localeCompare(b.at))) {
    const turn = turns(context).get(turnoId);
    // The drawer is put back into the map at once, so the changes below act on the object that
    // later steps of the same operator find.
    const drawer = drawers.get(turn.operadorId ?? "") ?? { left: 0, givenBack: 0 };
    drawers.set(turn.operadorId ?? "", drawer);
    // Change returned by a rejected closing is kept apart from what was left, since its negative
    // entry has lowered the total already.
    if (closing?.situacao === "REJEITADO") drawer.givenBack += toCents(closing.trocoMantido);
    else if (closing) {
      // What an accepted count has lacked is in no drawer.
      const found = closing.situacao === "ACEITO" ? toCents(cashLine(closing)?.diferenca) : 0;
      // Example: 30000 cents of net cash, a shortage of -500 in an accepted closing and a
      // withdrawal of 20000 leave 9500 in the drawer for the next turn.
      drawer.left += turnIds(turn).reduce((sum, id) => sum + (cash.get(id) ?? 0), found) - toCents(closing.sangria);
    } else {
      // An opening is matched first with returned change, then with what earlier turns left. With
      // 10000 cents from the drawer, 3000 returned and 5000 left, givenBack is 3000 and again is
      // min(7000, 5000) = 5000, so the opening counts for 5000. The remaining 2000 were in no turn
      // of the period and still count. What is used is deducted, so later openings cannot match it
      // again.
      const all = kept.get(turnoId) ?? keptBy(context, turnoId);
      const own = Math.max(0, Math.min(all, opening.amount));
      const givenBack = Math.min(own, drawer.givenBack);
      const again = Math.min(own - givenBack, Math.max(0, drawer.left));
      kept.set(turnoId, all - own);
      drawer.givenBack -= givenBack;
      drawer.left -= again;
      repeated.set(opening.movement.id!, again);
    }
  }
  // Works on copies, and an opening that was wholly counted before disappears from the list.
  return entries
    .map((entry) => ({ ...entry, amount: entry.amount - (repeated.get(entry.movement.id!) ?? 0) }))
    .filter(({ amount }) => amount);
}

const totalOf = (movements: readonly Sorted[]): number =>
  fromCents(movements.reduce((total, { amount }) => total + amount, 0));

rule(method.resumoGeral, ({ dataHoraInicial, dataHoraFinal }, context) => {
  // The limits are compared as text, so both need the same format; equal limits are accepted.
  if (!dataHoraInicial || !dataHoraFinal || dataHoraInicial > dataHoraFinal)
    throw invalid("Informe o início e o fim do período.", "dataHoraInicial");
  // Rejected closings are left out: their turn is counted again, and its difference would
  // otherwise be added twice.
  const ended = closings(context).list({
    match: { situacao: ["PENDENTE", "ACEITO"] },
    conditions: bounded("dataHoraFinal", ["GTE", dataHoraInicial], ["LTE", dataHoraFinal]),
    orderBy: [{ fieldName: "numero" }],
  });
  const movements = context.records(MovimentoCaixaSchema);
  // Movements outside any turn are left out here; those made by the closings themselves are added
  // below.
  const conditions = [
    ...during(["GTE", dataHoraInicial], ["LTE", dataHoraFinal]),
    { fieldName: "turnoId", operator: "NOT_NULL" as const },
  ];
  // Corrections and withdrawals by an accepted closing belong to the closed period, whenever it was accepted.
  const into = new Map(ended.map(({ id, caixaDestinoId }) => [id, caixaDestinoId]));
  // Movements posted in the till that receives the withdrawal are skipped, so money that merely
  // changes tills does not show up as an entry too.
  const settled = movements
    .list({ match: { sourceId: ended.map(({ id }) => id!), turnoId: "" } })
    // The closing keeps its figures, whatever explains its difference later.
    .filter(({ sourceId, sourceKey, caixa }) => into.get(sourceId) !== caixa && !sourceKey?.includes(EXPLAINED));
  // Sorting comes first, because withChangeOnce needs the exits as well to know how much cash each
  // turn had left.
  const { entries: all, exits } = sortMovements([...movements.iterate({ conditions }), ...settled]);
  const entries = withChangeOnce(context, all, exits, dataHoraInicial);
  const from = (list: Sorted[], ...sources: string[]) =>
    list.filter(({ movement }) => sources.includes(movement.source ?? ""));
  const sales = from(entries, "PEDIDO");
  const paid = from(exits, "TITULO", "MANUAL");
  // Keys are the field names of the answer, values the movement sources that feed them. TITULO
  // stands on both sides: as a receipt among the entries and as a payment among the exits.
  const entryKinds = {
    trocoAbertura: ["ABERTURA"],
    vendas: ["PEDIDO"],
    // Receipts for sales on credit were counted with their sale already: they are subtracted again among the others.
    recebimentos: ["TITULO"],
    suprimentos: ["SUPRIMENTO"],
  };
  const withdrawals = ["SANGRIA", "FECHAMENTO"];
  const exitKinds = { pagamentos: ["TITULO", "MANUAL"], sangrias: withdrawals };
  // Takes whatever no named kind covers, also movements without a source. No source is listed
  // twice on a side, so the named figures and the others add up to the total of that side.
  const others = (list: Sorted[], kinds: Record<string, string[]>) =>
    totalOf(
      list.filter(
        ({ movement }) =>
          !Object.values(kinds)
            .flat()
            .includes(movement.source ?? ""),
      ),
    );
  const figures = (list: Sorted[], kinds: Record<string, string[]>) =>
    Object.fromEntries(Object.entries(kinds).map(([name, sources]) => [name, totalOf(from(list, ...sources))]));
  // A sale that was paid again by other means is still one sale.
  const sold = Map.groupBy(sales, ({ movement }) => movement.sourceId);
  // A sale counts only while its movements add up to more than zero, so a fully reversed one drops
  // out. The balance is subtracted in cents, because 0.3 - 0.1 in decimals gives
  // 0.19999999999999998.
  return {
    dataHoraInicial,
    dataHoraFinal,
    ...figures(entries, entryKinds),
    quantidadeVendas: [...sold.values()].filter((own) => totalOf(own) > 0).length,
    outrasEntradas: others(entries, entryKinds),
    totalEntradas: totalOf(entries),
    formasPagamento: byType(entries),
    ...figures(exits, exitKinds),
    outrasSaidas: others(exits, exitKinds),
    totalSaidas: totalOf(exits),
    sangriasPorModalidade: byType(from(exits, ...withdrawals)),
    pagamentosLista: paid.map(({ amount, type, movement }): ResumoGeralLancamentoJson => ({
      descricao: movement.descricao,
      categoria: movement.planoContaNome,
      operador: movement.userName,
      modalidade: type,
      valor: fromCents(amount),
      dataHora: movement.createdAt,
    })),
    operadores: ended.map(
      ({ operadorNome, numero, dataHoraInicial: start, dataHoraFinal: end, apurado, informado, diferenca }) => ({
        operador: operadorNome,
        numero,
        dataHoraInicial: start,
        dataHoraFinal: end,
        apurado,
        informado,
        diferenca,
      }),
    ),
    saldo: fromCents(toCents(totalOf(entries)) - toCents(totalOf(exits))),
    diferenca: sum(ended.map(({ diferenca }) => diferenca)),
  };
});
