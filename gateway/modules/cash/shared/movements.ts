/**
 * Books movements of money: all go through `postMovement`, in an account and a turn of the till, and its idempotency key
 * keeps anything from being booked twice. Balances are in `balances.ts`.
 */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import { ExtratoLancamentoSchema } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isForeign, isSameCurrency } from "../../../../src/core/money/currencies.ts";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { neutralSources, type MovementSource } from "../../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { newId, Records } from "../../../core/records.ts";
import { pick } from "../../../core/pick.ts";
import { accountOf, SALES_ACCOUNT } from "./accounts.ts";
import { during } from "./balances.ts";
import { missedBy, recount } from "./counted.ts";
import { cashLeft, takeFromDrawer } from "./drawer.ts";
import { cashIn, joinTurn, ownDrawer, stillOpen } from "./turns.ts";
import { placesOf, usualPlaces, type Places } from "./usualPlaces.ts";

/** Members that a reversal copies from its movement: person, document and payment type. */
export const movementFacts = [
  "pessoaId",
  "pessoaNome",
  "planoContaId",
  "planoContaNome",
  "centroCustoId",
  "centroCustoNome",
  "tipoPagamento",
  "formaPagamentoId",
  "formaPagamentoNome",
  "tipoMoeda",
  "docNumber",
] as const satisfies (keyof MovimentoCaixaJson)[];

type Details = Pick<
  MovimentoCaixaJson,
  | "descricao"
  | (typeof movementFacts)[number]
  | "walletId"
  | "walletNome"
  | "obs"
  | "competence"
  | "dataHoraInicial"
  | "dataHoraFinal"
  | "reversesId"
  | "reverseReason"
>;

export interface Posting extends Details {
  /** Id or name of the account; empty: the one of sales. */
  account?: string;
  /** Amount in cents; positive for income, negative for expenses. */
  amount: Cents;
  source: MovementSource;
  sourceId: string;
  /** Idempotency key, such as a payment's id: posted again with it, the money moves only once. */
  key: string;
  /** Time of the movement, if not now; later balances change with it. */
  createdAt?: string;
  /**
   * Turn of the till in which the movement counts; "": none. Missing: the caller's, for sales and for today's movements of
   * the account of sales. Money that nobody took, such as for a boleto paid at the bank, counts in none.
   */
  turnoId?: string;
}

const keyOf = ({ source, key }: { source: string; key: string }) => `${source}:${key}`;

/** Finds a movement by its key, reversed or not. */
export const findMovement = (context: Context, source: string, key: string): MovimentoCaixaJson | undefined =>
  context.records(MovimentoCaixaSchema).first({ match: { sourceKey: keyOf({ source, key }) } });

/** A free timestamp: movements of one account never share one, so that their order and each balance are certain. */
function freeMoment(context: Context, caixa: string, wanted: string | undefined): string {
  const records = context.records(MovimentoCaixaSchema);
  const time = wanted && dayOf(wanted) !== today() ? Date.parse(wanted) : Date.now();
  const areTaken = (count: number) =>
    records.count({
      match: { caixa },
      conditions: during(["GTE", new Date(time)], ["LTE", new Date(time + count - 1)]),
    }) >= count;
  // Binary search for a free timestamp, since thousands may share one, such as the payments of a file.
  let [taken, open] = [0, 1];
  while (areTaken(open)) [taken, open] = [open, open * 2];
  while (open - taken > 1) {
    const middle = (taken + open) >> 1;
    if (areTaken(middle)) taken = middle;
    else open = middle;
  }
  return new Date(time + taken).toISOString();
}

export function postMovement(context: Context, posting: Posting): MovimentoCaixaJson {
  const { account: wanted, amount, source, sourceId, key, createdAt, turnoId, ...details } = posting;
  if (!Number.isSafeInteger(amount) || amount === 0) throw invalid("Informe o valor do lançamento.", "valor");
  return context.transaction(() => {
    const known = findMovement(context, source, key);
    if (known) {
      // The same key in another document must not count as done, or one movement would pay two debts.
      if (known.sourceId !== sourceId)
        throw invalid("Um pagamento com este identificador já foi lançado em outro documento.", "id");
      if (known.reversedById) throw invalid("Este lançamento já foi estornado. Faça um novo.");
      return known;
    }
    const account = accountOf(context, wanted);
    const { user } = context.caller;
    const moment = freeMoment(context, account.id!, createdAt);
    // Only reais are counted in the till.
    const isOfTill =
      dayOf(moment) === today() &&
      !isForeign(account.tipoMoeda) &&
      (account.nome === SALES_ACCOUNT || source === "PEDIDO");
    // Without a user, since only the system may set an earlier time.
    const records = new Records(context.store, MovimentoCaixaSchema, context.orgId, {
      id: "",
      name: user?.name ?? "Sistema",
    });
    const usual = neutralSources.includes(source) || details.reversesId ? {} : usualPlaces(context, amount > 0);
    const movement = records.create({
      ...details,
      ...placesOf(details, usual),
      code: String(records.nextNumber("code")).padStart(8, "0"),
      createdAt: moment,
      competence: details.competence ?? moment,
      turnoId: turnoId ?? (isOfTill && user ? joinTurn(context).id : ""),
      caixa: account.id,
      caixaNome: account.nome,
      caixaTipoMoeda: account.tipoMoeda || "BRL",
      tipoMoeda: details.tipoMoeda || account.tipoMoeda || "BRL",
      tipoPagamento: details.tipoPagamento || "DINHEIRO",
      operacao: amount > 0 ? "c" : "d",
      valor: fromCents(amount),
      source,
      sourceId,
      sourceKey: keyOf(posting),
      userId: user?.id,
      userName: user?.name,
    });
    if (amount < 0 && movement.turnoId && movement.tipoPagamento === "DINHEIRO" && source !== "ABERTURA")
      coverTurn(context, movement);
    return movement;
  });
}

/** If a turn pays out more cash than it has, takes the rest from other cash in the drawer, such as that of a pending closing. */
function coverTurn(context: Context, { turnoId = "", descricao = "" }: MovimentoCaixaJson): void {
  const turn = stillOpen(context, turnoId);
  const missing = turn ? -cashIn(context, turn) : 0;
  const taken = missing > 0 ? takeFromDrawer(context, turn!, missing, cashLeft(context), descricao) : 0;
  if (!taken) return;
  const posting = {
    source: "ABERTURA" as const,
    sourceId: turn!.id!,
    tipoPagamento: "DINHEIRO",
    descricao: `Dinheiro de antes, que estava no caixa: ${descricao}`.slice(0, 200),
  };
  postMovement(context, { ...posting, key: newId(), amount: -taken, turnoId: "" });
  postMovement(context, { ...posting, key: newId(), amount: taken, turnoId: turn!.id });
}

/** Reopens the line of the bank statement that was matched with a reversed movement. */
function reopenLine(context: Context, movimentoCaixaId: string): void {
  const lines = context.records(ExtratoLancamentoSchema);
  const line = lines.first({ match: { movimentoCaixaId, situacao: "CONCILIADO" } });
  if (line) lines.update(line.id!, { ...line, situacao: "PENDENTE" });
}

/** The turn that pays money back: for cash the caller's own drawer, otherwise the turn that took it, or the open one that includes it. */
const givingTurn = (context: Context, { turnoId, tipoPagamento }: MovimentoCaixaJson): string | undefined =>
  (turnoId && tipoPagamento === "DINHEIRO" && ownDrawer(context)?.id) || stillOpen(context, turnoId)?.id;

/** Reverses a movement, once; both stay in the books. `turnoId` as in a posting. */
export function reverseMovement(context: Context, id: string, reason: string, turnoId?: string): MovimentoCaixaJson {
  return context.transaction(() => {
    const records = context.records(MovimentoCaixaSchema);
    const movement = records.get(id);
    if (movement.reversedById) return records.get(movement.reversedById);
    const { descricao, tipoPagamento } = movement;
    // Money that was never in a drawer is not paid back from one, except for cash.
    const isOutside =
      !movement.turnoId && (neutralSources.includes(movement.source ?? "") || tipoPagamento !== "DINHEIRO");
    const missing = turnoId === undefined ? missedBy(context, movement) : "";
    const counter = postMovement(context, {
      ...pick(movement, movementFacts),
      descricao: `Estorno: ${descricao}`.slice(0, 200),
      account: movement.caixa,
      amount: -toCents(movement.valor),
      source: (movement.source ?? "") as MovementSource,
      sourceId: movement.sourceId ?? "",
      key: `${movement.sourceKey}:estorno`,
      turnoId: missing || (turnoId ?? givingTurn(context, movement) ?? (isOutside ? "" : undefined)),
      reversesId: id,
      reverseReason: reason,
    });
    records.update(id, { ...movement, reversedById: counter.id, reverseReason: reason });
    reopenLine(context, id);
    if (missing) recount(context, missing);
    return counter;
  });
}

/** Moves a document's movements to its new account of the chart or cost centre. */
export function placeMovements(
  context: Context,
  { source, sourceId }: { source: MovementSource; sourceId: string },
  places: Places,
): void {
  const records = context.records(MovimentoCaixaSchema);
  for (const movement of records.list({ match: { source, sourceId } })) {
    const isIncome = Number(movement.valor) > 0 !== Boolean(movement.reversesId);
    records.update(movement.id!, { ...movement, ...placesOf(places, usualPlaces(context, isIncome)) });
  }
}

export interface Transfer {
  from: string;
  to: string;
  /** The amounts by payment type; `turnoId` applies to a single one. */
  items: readonly { tipoPagamento?: string; amount: Cents; turnoId?: string }[];
  source: MovementSource;
  sourceId: string;
  /** Key of the transfer, if its source has several. */
  key?: string;
  descricao?: string;
  obs?: string;
  createdAt?: string;
  /** The turn for the till's side; "": none. */
  turnoId?: string;
}

/** Transfers money between accounts, in one transaction; answers both movements. */
export function transferMoney(
  context: Context,
  { from, to, items, source, sourceId, key = sourceId, descricao, obs, createdAt, turnoId }: Transfer,
): MovimentoCaixaJson[] {
  const [origin, target] = [accountOf(context, from), accountOf(context, to)];
  if (origin.id === target.id) throw invalid("Escolha duas contas diferentes.", "caixaDestinoId");
  if (!isSameCurrency(origin.tipoMoeda, target.tipoMoeda)) {
    throw invalid(`As contas "${origin.nome}" e "${target.nome}" são de moedas diferentes.`, "caixaDestinoId");
  }
  const filled = items.filter(({ amount }) => amount !== 0);
  if (!filled.length || filled.some(({ amount }) => amount < 0))
    throw invalid("Informe um valor maior que zero.", "valor");
  const side = (
    account: CaixaJson,
    { tipoPagamento, amount, turnoId: own = turnoId }: Transfer["items"][number],
    index: number,
    text: string,
  ) =>
    postMovement(context, {
      account: account.id,
      amount,
      tipoPagamento,
      source,
      sourceId,
      obs,
      createdAt,
      turnoId: account.nome === SALES_ACCOUNT ? own : "",
      key: `${key}:${index}:${amount < 0 ? "saida" : "entrada"}`,
      descricao: descricao || text,
    });
  return context.transaction(() =>
    filled.flatMap((item, index) => [
      side(origin, { ...item, amount: -item.amount }, index, `Transferência para ${target.nome}`),
      side(target, item, index, `Transferência de ${origin.nome}`),
    ]),
  );
}
