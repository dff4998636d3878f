/** Movements typed by users. They are booked like all others: amounts cannot be changed, and deletions leave a trace. */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import {
  MovimentoCaixaSchema,
  MovimentoCaixaService,
  type ListMovimentoCaixaRequestJson,
  type MovimentoCaixaJson,
  type ResumoGrupoJson,
} from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { paymentTypeText } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { isOwnToday, type Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { pick } from "../../core/pick.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { isWrittenDown, withdrawalOf, writtenDown } from "./broughtToSafe.ts";
import { accountOf, demandActive, findAccount, SALES_ACCOUNT } from "./shared/accounts.ts";
import { balanceOf, withBalances } from "./shared/balances.ts";
import { demandCentre, demandPostable } from "./shared/chart.ts";
import { closingOf, recount } from "./shared/counted.ts";
import { movementFacts, postMovement, reverseMovement, transferMoney } from "./shared/movements.ts";
import { tellPaidOut, tellTypedExit } from "./shared/paidOut.ts";
import { transferPlace } from "./shared/drawer.ts";

const { method } = MovimentoCaixaService;

const isAccount = ({ fieldName }: FilterConditionJson) => fieldName === "caixa";

/** The account of a list request, by id or name; the id wins, since names change. */
function accountAsked(context: Context, { filter, caixaNome }: ListMovimentoCaixaRequestJson): CaixaJson | undefined {
  // A "caixa" condition whose value finds an account settles it. If that lookup finds nothing, or
  // only a name was sent, accountOf resolves the name instead. With neither a value nor a name the
  // result is undefined, which selection reads as no limit to one account.
  const asked = filter?.conditions?.find(isAccount)?.value;
  return (
    (asked && findAccount(context, asked)) || (asked || caixaNome ? accountOf(context, caixaNome, "VENDAS") : undefined)
  );
}

/** The movements of a list request, newest first. */
function selection(context: Context, request: ListMovimentoCaixaRequestJson): FilterJson {
  // Turns the request into one filter that the list, the summary and the report share, so all
  // three choose movements by the same rules. The order sent by the caller wins, and newest first
  // is only the fallback.
  const { filter = {}, ids = [], createdAtGte, createdAtLte } = request;
  const wanted = [...(filter.ids ?? []), ...ids];
  const orderBy = filter.orderBy?.length ? filter.orderBy : [{ fieldName: "createdAt", direction: "DESC" as const }];
  // Explicit ids win over everything else: conditions, account and days are dropped, so a movement
  // picked by id is found whatever period the screen shows. Ids may come in the filter, beside it,
  // or both.
  if (wanted.length) return { ...filter, ids: wanted, conditions: [], orConditions: [], orderBy };
  const given = filter.conditions ?? [];
  const asked = given.find(isAccount);
  // The condition on the account is taken out here and put back below with the resolved id.
  // Keeping both would demand the value as sent and the id at once, which matches nothing when the
  // two differ.
  const others = given.filter((condition) => condition !== asked);
  const account = accountAsked(context, request);
  // Each bound is optional and inclusive. With only createdAtGte sent, the list has one date
  // condition and stays open towards the present.
  const days = [["GTE", createdAtGte] as const, ["LTE", createdAtLte] as const].flatMap(
    ([operator, moment]): FilterConditionJson[] =>
      moment ? [{ fieldName: "createdAt", fieldType: "DATE", operator, value: moment }] : [],
  );
  const ofAccount: FilterConditionJson[] = account
    ? [{ fieldName: "caixa", operator: "EQUALS", value: account.id }]
    : [];
  return { ...filter, conditions: [...ofAccount, ...others, ...days], orderBy };
}

rule(method.list, (request, context) => ({
  movimentoCaixaList: withBalances(context, context.records(MovimentoCaixaSchema).list(selection(context, request))),
}));

// withBalances works on a list, so the single movement goes in as a list of one and is taken out
// again.
rule(method.get, ({ id = "" }, context) => ({
  movimentoCaixa: withBalances(context, [context.records(MovimentoCaixaSchema).get(id)])[0],
}));

/**
 * A missing or empty payment type counts as cash, so movements without a type follow the cash
 * rules both when typed and when transferred.
 */
const isCash = (tipoPagamento?: string): boolean => (tipoPagamento || "DINHEIRO") === "DINHEIRO";

// All checks run before postMovement, so a refused request books nothing. The description is
// demanded even though other members may be left out.
rule(method.create, ({ movimentoCaixa = {} }, context) => {
  const { caixa, caixaNome, valor, operacao, descricao } = movimentoCaixa;
  if (!descricao?.trim()) throw invalid("Informe a descrição do lançamento.", "movimentoCaixa.descricao");
  demandPostable(context, movimentoCaixa.planoContaId, "movimentoCaixa.planoContaId");
  demandCentre(context, movimentoCaixa.centroCustoId, "movimentoCaixa.centroCustoId");
  const account = accountOf(context, caixa || caixaNome);
  demandActive(account, "movimentoCaixa.caixa");
  const id = newId();
  // The size is kept without sign and the direction apart, since callers may send either form.
  // With operacao "d", both 50 and -50 are booked as -50; without operacao, the sign of valor
  // decides. A negative value with any other operacao is refused below, because it contradicts
  // itself.
  const size = Math.abs(toCents(valor));
  const isExit = operacao ? operacao === "d" : Number(valor) < 0;
  if (!isExit && Number(valor) < 0)
    throw invalid("Um crédito entra na conta, e o valor é negativo. Escolha Débito.", "movimentoCaixa.operacao");
  const { tipoPagamento, createdAt } = movimentoCaixa;
  // Days are compared, not moments, so a time later today is still accepted.
  if (createdAt && dayOf(createdAt) > today())
    throw invalid("A data do lançamento não pode estar no futuro.", "movimentoCaixa.createdAt");
  // A cash entry may be the arrival of a withdrawal already booked elsewhere, so withdrawalOf
  // looks for one of this size. Exits and other payment types are never matched.
  const brought =
    !isExit && isCash(tipoPagamento)
      ? withdrawalOf(context, account, { ...movimentoCaixa, valor: fromCents(size) })
      : undefined;
  // Later members win over earlier ones, so the order of these spreads matters. The picked facts
  // come first and cannot override the trimmed description, the signed amount or the source. When
  // a withdrawal was found, the last spread replaces source, sourceId and key, which ties the
  // entry to that withdrawal and keeps it out of a turn.
  const movement = postMovement(context, {
    ...pick(movimentoCaixa, [...movementFacts, "obs", "competence", "dataHoraInicial", "dataHoraFinal", "createdAt"]),
    descricao: descricao.trim(),
    account: caixa || caixaNome,
    amount: isExit ? -size : size,
    source: "MANUAL",
    sourceId: id,
    key: id,
    // Only cash counts in the till's turn, not a fee for Pix or cards typed by the office.
    ...(!isCash(tipoPagamento) && { turnoId: "" }),
    ...(brought && { source: "SANGRIA", sourceId: brought.sourceId!, key: writtenDown(id), turnoId: "" }),
  });
  tellTypedExit(context, movement);
  return { movimentoCaixa: withBalances(context, [movement])[0] };
});

/** Members of a movement that can be changed; if it came from another record, only its account of the chart and cost centre. */
const places = ["planoContaId", "planoContaNome", "centroCustoId", "centroCustoNome", "obs"] as const;
const details = [...places, "descricao", "docNumber", "competence", "pessoaId", "pessoaNome"] as const;

rule(method.update, ({ id = "", movimentoCaixa = {}, updateMask }, context) => {
  const records = context.records(MovimentoCaixaSchema);
  const stored = records.get(id || movimentoCaixa.id || "");
  const isWhole = !updateMask?.paths?.length;
  // Mask paths may arrive in snake case, so "plano_conta_id" is read as "planoContaId". Without a
  // mask every member counts as sent, and an open member missing from the request then becomes
  // undefined in the next record.
  const comes = (member: keyof MovimentoCaixaJson) =>
    isWhole ||
    updateMask.paths!.some((path) => path.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase()) === member);
  // Sizes are compared without sign, so a form that sends 50 for a stored exit of -50 has changed
  // nothing. An empty account is not taken as a change either.
  const isOther =
    (comes("caixa") && movimentoCaixa.caixa && movimentoCaixa.caixa !== stored.caixa) ||
    (comes("valor") && Math.abs(toCents(movimentoCaixa.valor)) !== Math.abs(toCents(stored.valor)));
  if (isOther)
    throw invalid(
      "O valor e a conta de um lançamento não mudam. Exclua o lançamento e faça outro.",
      "movimentoCaixa.valor",
    );
  // A reversal gets the short list even when its source is "MANUAL", so its description and person
  // stay as they were booked.
  const open = stored.source === "MANUAL" && !stored.reversesId ? details : places;
  const changes = Object.fromEntries(open.filter(comes).map((member) => [member, movimentoCaixa[member]]));
  const next: MovimentoCaixaJson = { ...stored, ...changes };
  // The chart account and the cost centre are checked only when they differ from the stored ones,
  // so an edit of the notes alone does not test old choices again.
  if (next.planoContaId !== stored.planoContaId)
    demandPostable(context, next.planoContaId, "movimentoCaixa.planoContaId");
  if (next.centroCustoId !== stored.centroCustoId)
    demandCentre(context, next.centroCustoId, "movimentoCaixa.centroCustoId");
  return { movimentoCaixa: withBalances(context, [records.update(stored.id!, next)])[0] };
});

/** Sources of movements typed by people, here or for a line of the bank statement. */
const typed = ["MANUAL", "EXTRATO"];
/** Sources with two sides, which are reversed together. */
const paired = ["TRANSFERENCIA", "SUPRIMENTO", "SANGRIA"];

/** Removes a movement that never happened, and recounts its turn. Refused once a manager has accepted the closing. */
function takeOut(context: Context, movement: MovimentoCaixaJson): void {
  const { id = "", turnoId = "", gaveta, descricao, competence, createdAt } = movement;
  // A turn without a closing has nothing to recount, and its id is not handed to the reversal
  // either.
  const closing = turnoId ? closingOf(context, turnoId) : undefined;
  if (closing?.situacao === "ACEITO")
    throw invalid(
      `"${descricao}" está no fechamento de caixa nº ${closing.numero}, que já foi aceito pelo que foi contado. Faça um lançamento que corrija o valor.`,
    );
  // An account that nobody counts has held what is right since that day. A drawer gets its cash back today.
  const then = !turnoId && !gaveta && { createdAt };
  // The reversal must be booked before the recount, so that the recount can include it.
  reverseMovement(context, id, "Excluído", { turnoId: closing && turnoId, competence, ...then });
  if (closing) recount(context, turnoId);
}

rule(method.delete, ({ id = "" }, context) => {
  const records = context.records(MovimentoCaixaSchema);
  const stored = records.get(id);
  const { source = "", sourceId, reversesId, reversedById } = stored;
  if (reversesId || reversedById) throw invalid("Este lançamento já foi estornado, e o estorno fica registrado.");
  if (!typed.includes(source) && !paired.includes(source))
    throw invalid("Este lançamento veio de outro registro, como uma venda ou um título. Cancele o pagamento lá.");
  // Both sides go in one transaction. If takeOut refuses the second side because its closing was
  // accepted, the first must not stay reversed alone.
  context.transaction(() => {
    // A written-down entry carries the sourceId of the withdrawal it was matched to. Without this
    // test, deleting it would also reverse the movements of that withdrawal.
    const isAlone = typed.includes(source) || isWrittenDown(stored);
    const sides = isAlone
      ? [id]
      : records
          .list({ match: { sourceId, source } })
          .filter((side) => !side.reversesId)
          .map((side) => side.id!);
    // The net is read before the reversals. A transfer of 100 gives -100 + 100 = 0, while a single
    // entry of 30 gives 30.
    const brought = sum(sides.map((side) => records.get(side).valor));
    for (const side of sides) takeOut(context, records.get(side));
    if (!isOwnToday(context, stored))
      tellPaidOut(context, {
        what: `Entrada excluída: ${stored.descricao}`,
        amount: toCents(brought),
        to: `Excluído: ${stored.descricao}`,
        actionUrl: "/movimento-caixa",
      });
  });
  return { id };
});

rule(method.getSaldo, ({ caixaId, usuarioCaixaId, data }, context) => {
  const account = findAccount(context, caixaId) ?? accountOf(context);
  // A given day counts up to its end, so the balance includes all of that day. Without a day there
  // is no upper bound.
  const end = data && new Date(daySpan(dayOf(data))!.end);
  // Both balances share the account, the end and the optional user; part only narrows them
  // further, here to cash.
  const balance = (part: object) =>
    fromCents(
      balanceOf(context, account.id!, end || undefined, { ...part, ...(usuarioCaixaId && { userId: usuarioCaixaId }) }),
    );
  const isOfSales = account.nome === SALES_ACCOUNT;
  return { saldo: balance({}), ...(isOfSales && { emDinheiro: balance({ tipoPagamento: "DINHEIRO" }) }) };
});

rule(method.transferencia, ({ caixaOrigemId = "", caixaDestinoId = "", tipoPagamento, valor, itens = [] }, context) => {
  if (!caixaOrigemId || !caixaDestinoId)
    throw invalid("Escolha a conta de origem e a de destino.", caixaOrigemId ? "caixaDestinoId" : "caixaOrigemId");
  // One transfer can carry several payment types. A request without itens is treated as a single
  // item made of its own type and value.
  const items = itens.length ? itens : [{ tipoPagamento, valor }];
  const id = newId();
  const isExit = accountOf(context, caixaOrigemId).nome === SALES_ACCOUNT;
  // What an account still holds can leave it after it was switched off.
  demandActive(accountOf(context, caixaDestinoId), "caixaDestinoId");
  context.transaction(() =>
    transferMoney(context, {
      from: caixaOrigemId,
      to: caixaDestinoId,
      source: "TRANSFERENCIA",
      sourceId: id,
      items: items.map((item) => {
        const amount = toCents(item.valor);
        // The place is asked with a sign seen from the sales account: 80 leaving it is passed as
        // -80, and 80 going to any other account's side as 80. The item keeps the unsigned amount,
        // since from and to already give the direction. Other types than cash get an empty turn.
        const place = isCash(item.tipoPagamento) ? transferPlace(context, isExit ? -amount : amount) : { turnoId: "" };
        return { tipoPagamento: item.tipoPagamento, amount, ...place };
      }),
    }),
  );
  return { id };
});

rule(method.resumo, ({ list = {} }, context) => {
  const query = selection(context, list);
  const types = new Map<string, Cents>();
  const groups = new Map<string, ResumoGrupoJson>();
  // Paging is overridden after the spread, so the totals cover the whole selection and not just
  // the page on screen.
  for (const { tipoPagamento = "", planoContaNome, userId = "", userName, valor } of context
    .records(MovimentoCaixaSchema)
    .iterate({ ...query, limit: 0, page: 0, skip: 0 })) {
    const cents = toCents(valor);
    types.set(tipoPagamento, (types.get(tipoPagamento) ?? 0) + cents);
    const categoria = planoContaNome || "Sem categoria";
    // Groups are per category and user, so two users with the same category stay apart. The key
    // uses the id because names can be shared.
    const key = `${categoria}\n${userId}`;
    const { entrada = 0, saida = 0 } = groups.get(key) ?? {};
    // Entries and exits add up separately, and exits stay negative. For 100 and then -30, the
    // group holds entrada 100 and saida -30, while the total by payment type, if both share one,
    // is the net 70. Adding in cents avoids rounding drift.
    groups.set(key, {
      categoria,
      userId,
      userName,
      entrada: fromCents(toCents(entrada) + Math.max(0, cents)),
      saida: fromCents(toCents(saida) + Math.min(0, cents)),
    });
  }
  return {
    porTipo: [...types].map(([tipoPagamento, total]) => ({ tipoPagamento, total: fromCents(total) })),
    grupos: [...groups.values()],
  };
});

/** The movement as reports show it. */
const printed = (movement: MovimentoCaixaJson) => ({
  ...movement,
  tipoPagamento: paymentTypeText(movement.tipoPagamento),
});

// The order is set after the selection, so the report ignores the order requested for the list.
rule(method.report, async ({ tipoRelatorio, listMovimentoCaixaRequest: list = {} }, context) => {
  const movements = withBalances(
    context,
    context.records(MovimentoCaixaSchema).list({ ...selection(context, list), orderBy: [{ fieldName: "createdAt" }] }),
  );
  const entradas = movements.filter(({ valor }) => Number(valor) > 0);
  const saidas = movements.filter(({ valor }) => Number(valor) < 0);
  const total = (own: MovimentoCaixaJson[]) => sum(own.map(({ valor }) => valor));
  // Find the account even without movements, since it has a balance on such a day too.
  const account = accountAsked(context, list) ?? findAccount(context, movements[0]?.caixa);
  // A missing bound stands for today, so both balances can be worked out even when the request has
  // no dates.
  const spanOf = (moment?: string) => daySpan(dayOf(moment ?? new Date()))!;
  const balanceAt = (moment: number) => (account ? fromCents(balanceOf(context, account.id!, new Date(moment))) : 0);
  // The opening balance is taken one millisecond before the first day starts, so movements of that
  // day are not counted in it. The closing balance runs to the end of the last day. The Set keeps
  // a one-day period from being printed as the same day twice.
  const data = {
    data: movements.map(printed),
    caixaNome: account?.nome,
    tipoMoeda: account?.tipoMoeda,
    dia: list.createdAtGte,
    ate: list.createdAtLte,
    periodo: [
      ...new Set([list.createdAtGte, list.createdAtLte].flatMap((moment) => (moment ? dayText(dayOf(moment)) : []))),
    ].join(" a "),
    totalEntradas: total(entradas),
    totalSaidas: total(saidas),
    saldoAnterior: balanceAt(spanOf(list.createdAtGte).start - 1),
    saldoFinal: balanceAt(spanOf(list.createdAtLte).end),
  };
  return {
    response: await reportAnswer(context, {
      modulo: "mov_caixa_relatorio",
      name: tipoRelatorio || list.tipoRelatorio,
      data,
    }),
  };
});

// The receipt gets the amount without sign as quantia, while valor keeps its sign so that the
// direction can still be told.
rule(method.comprovante, async ({ ids = [] }, context) => {
  const data = {
    movimentos: withBalances(
      context,
      ids.map((id) => context.records(MovimentoCaixaSchema).get(id)),
    ).map((movement) => ({ ...printed(movement), quantia: Math.abs(Number(movement.valor)) })),
  };
  return { response: await reportAnswer(context, { modulo: "mov_caixa_comprovante", data }) };
});
