/** The accounts through which money moves. Other records name them by id; "VENDAS" stands for the account of sales. */
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { isForeign } from "../../../../src/core/money/currencies.ts";
import { givesChange } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

export const SALES_ACCOUNT = "VENDAS";

export function findAccount(context: Context, idOrName = ""): CaixaJson | undefined {
  const records = context.records(CaixaSchema);
  const wanted = idOrName.trim();
  return wanted ? (records.find(wanted) ?? records.first({ match: { nome: wanted } })) : undefined;
}

/** The account with this id or name; without one, the account of sales, which is made when it is first needed. */
export function accountOf(context: Context, idOrName = "", otherwise?: typeof SALES_ACCOUNT): CaixaJson {
  const records = context.records(CaixaSchema);
  const wanted = idOrName.trim() || SALES_ACCOUNT;
  const account = findAccount(context, wanted);
  if (account) return account;
  if (wanted !== SALES_ACCOUNT && !otherwise)
    throw invalid("A conta de caixa ou banco escolhida não existe mais. Escolha outra.", "caixaId");
  if (wanted !== SALES_ACCOUNT) return accountOf(context);
  const [deleted] = records.hidden({ match: { nome: SALES_ACCOUNT } });
  return deleted
    ? records.restore(deleted.id)
    : records.create({ nome: SALES_ACCOUNT, tipo: "TIPO_CAIXA_DINHEIRO", tipoMoeda: "BRL" });
}

const CARD_ACCOUNT = "Cartão da empresa";

/**
 * The company's own credit card, with which it buys: no other account has less until its bill is paid. Made when it is first needed. `ofMethod`: the
 * account of the payment's method, which tells one card from another, unless it is the bank's for what customers pay.
 */
export function ownCard(context: Context, ofMethod?: string): CaixaJson {
  const records = context.records(CaixaSchema);
  const cards = records.list({ match: { tipo: "TIPO_CAIXA_CARTAO" } }).filter(({ inativo }) => !inativo);
  const named = cards.find(({ id }) => id === ofMethod);
  if (named) return named;
  if (cards.length > 1)
    throw invalid(`Escolha com qual cartão foi pago: ${cards.map(({ nome }) => `"${nome}"`).join(", ")}.`, "caixaId");
  return (
    cards[0] ??
    records.first({ match: { nome: CARD_ACCOUNT } }) ??
    records.create({ nome: CARD_ACCOUNT, tipo: "TIPO_CAIXA_CARTAO", tipoMoeda: "BRL" })
  );
}

/** Refuses money that somebody types into an account which was switched off, such as from a page opened before. */
export function demandActive({ inativo, nome }: CaixaJson, field = "caixaId"): void {
  if (inativo) throw invalid(`A conta "${nome}" está inativa. Escolha outra.`, field);
}

/** Who may not see the accounts takes money in by the account of its method, whatever his call names. */
export const mayNameAccounts = (context: Context): boolean =>
  !context.caller.user || context.can("financeiro.caixa.consulta");

/**
 * Whether money that the user takes in lies in his drawer, whatever account his call names: cash of somebody who may not see the
 * accounts would be missed by no count if he could book it elsewhere.
 */
export const staysInDrawer = (context: Context, tipoPagamento?: string): boolean =>
  givesChange(tipoPagamento) && !mayNameAccounts(context);

/**
 * The account for a sale that is not paid yet: not a bank, nor an account in another currency, which get the money only when
 * it arrives.
 */
export function accountUntilPaid(context: Context, idOrName = "", otherwise?: typeof SALES_ACCOUNT): CaixaJson {
  const account = accountOf(context, idOrName, otherwise);
  return account.tipo === "TIPO_CAIXA_BANCO" || isForeign(account.tipoMoeda) ? accountOf(context) : account;
}

/** The accounts that payment methods for cash name. One may be a bank, where the cash is paid in every evening. */
export function accountsOfCash(context: Context): CaixaJson[] {
  const methods = context.records(PaymentMethodSchema).list({ match: { tipoPagamento: "DINHEIRO" } });
  return methods
    .filter(({ naoMovimentaCaixa, caixaId }) => caixaId && !naoMovimentaCaixa)
    .flatMap(({ caixaId }) => findAccount(context, caixaId) ?? [])
    .filter(({ tipoMoeda }) => !isForeign(tipoMoeda));
}

/** The accounts in which cash of the till stands: that of sales, and those that payment methods for cash name. */
export function cashAccounts(context: Context): string[] {
  const named = accountsOfCash(context).filter(({ tipo }) => tipo !== "TIPO_CAIXA_BANCO");
  return [...new Set([accountOf(context), ...named].map(({ id }) => id!))];
}
