/** Writes one movement into the books. `postMovement` decides where it counts; nobody else calls this for new money. */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isForeign } from "../../../../src/core/money/currencies.ts";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { fromCents, type Cents } from "../../../../src/core/money/money.ts";
import { neutralSources, type MovementSource } from "../../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../../core/context.ts";
import { Records } from "../../../core/records.ts";
import { during } from "./balances.ts";
import { placesOf, usualPlaces } from "./usualPlaces.ts";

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
  | "aReceber"
  | "encargos"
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
  /** The drawer of cash, if its turn does not tell. */
  gaveta?: string;
  /** Who gave the money, if not whoever enters it. */
  userId?: string;
  userName?: string;
}

/** Where a movement counts: in a turn of the till, and for cash, the drawer in which it lies. */
export interface Place {
  turnoId: string;
  gaveta: string;
}

const keyOf = ({ source, key }: { source: string; key: string }) => `${source}:${key}`;

/** Finds a movement by its key, reversed or not. */
export const findMovement = (context: Context, source: string, key: string): MovimentoCaixaJson | undefined =>
  context.records(MovimentoCaixaSchema).first({ match: { sourceKey: keyOf({ source, key }) } });

/** A free timestamp: movements of one account never share one, so that their order and each balance are certain. */
export function freeMoment(context: Context, caixa: string, wanted: string | undefined): string {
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

/** Only cash in reais lies in a drawer. */
export const isCash = ({ tipoPagamento }: { tipoPagamento?: string }, account: CaixaJson): boolean =>
  (tipoPagamento || "DINHEIRO") === "DINHEIRO" && !isForeign(account.tipoMoeda);

export function book(context: Context, account: CaixaJson, posting: Posting, place: Place): MovimentoCaixaJson {
  const { account: _account, key: _key, amount, source, sourceId, createdAt, ...details } = posting;
  const { user } = context.caller;
  const moment = freeMoment(context, account.id!, createdAt);
  // Without a user, since only the system may set an earlier time.
  const records = new Records(context.store, MovimentoCaixaSchema, context.orgId, {
    id: "",
    name: user?.name ?? "Sistema",
  });
  const usual = neutralSources.includes(source) || details.reversesId ? {} : usualPlaces(context, amount > 0);
  return records.create({
    ...details,
    ...placesOf(details, usual),
    ...place,
    code: String(records.nextNumber("code")).padStart(8, "0"),
    createdAt: moment,
    competence: details.competence ?? moment,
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
    userId: details.userId ?? user?.id,
    userName: details.userName ?? user?.name,
  });
}
