/** Credit letters: one for each origin (such as a return), used by their holder up to the balance, and restored when a payment is cancelled. */
import { randomInt } from "node:crypto";
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { fromCents, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../../src/core/money/days.ts";
import { Context, isOwnToday } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { tellOfDay } from "../../../core/dayNotices.ts";
import { defineEvent } from "../../../core/notifications.ts";
import { newId } from "../../../core/records.ts";
import { agreedOf, demandApproval } from "../../approvals/shared/approvals.ts";
import { demandConsent } from "./consent.ts";
import { tellCreditUsed } from "./creditUse.ts";

// Characters of a letter's code, without those that look alike.
const SIGNS = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
const newCode = () => Array.from({ length: 10 }, () => SIGNS[randomInt(SIGNS.length)]).join("");

/** Creates the payment method for credit letters if the company has methods, but none for them. A new company gets it with the default methods. */
function acceptLetters(context: Context): void {
  const methods = context.records(PaymentMethodSchema);
  const tipoPagamento = "CARTA CREDITO";
  if (methods.exists() && !methods.exists({ match: { tipoPagamento } }))
    methods.create({ nome: "Carta de crédito", tipoPagamento, disponivelVenda: true });
}

/** Issues a credit letter. Each origin (such as a return) gets only one, even if the call is repeated. */
export function issueLetter(context: Context, letter: CartaCreditoJson): CartaCreditoJson {
  const { pessoa, origem = "", origemId = "" } = letter;
  const valor = toCents(letter.valor);
  if (!pessoa?.id) throw invalid("Escolha o cliente que recebe a carta de crédito.", "cartaCredito.pessoa");
  if (valor <= 0) throw invalid("Informe o valor da carta de crédito.", "cartaCredito.valor");
  return context.transaction(() => {
    const records = context.records(CartaCreditoSchema);
    const known = origemId ? records.first({ match: { origem, origemId } }) : undefined;
    if (known) return known;
    acceptLetters(context);
    return records.create({
      ...letter,
      numero: records.nextNumber("numero"),
      codigo: newCode(),
      valor: fromCents(valor),
      saldo: fromCents(valor),
      situacao: "ABERTA",
      historico: [],
      userId: context.caller.user?.id,
      userName: context.caller.user?.name,
    });
  });
}

/** The original amount of a letter, even if it was deleted. */
export const valueOfLetter = ({ store, orgId }: Context, id: string): Cents =>
  toCents((store.get(CartaCreditoSchema.typeName, orgId, id)?.data as CartaCreditoJson | undefined)?.valor);

/** The letter with this code, also for those who may not read codes. */
export const letterWithCode = ({ store, orgId }: Context, code: string): CartaCreditoJson | undefined =>
  new Context(store, { orgId }).records(CartaCreditoSchema).first({ match: { codigo: code.trim().toUpperCase() } });

/** Finds a letter by id, code or number, in this order. */
export function findLetter(context: Context, reference: string): CartaCreditoJson | undefined {
  const typed = reference.trim();
  if (!typed) return undefined;
  const records = context.records(CartaCreditoSchema);
  return (
    records.find(typed) ??
    letterWithCode(context, typed) ??
    (/^\d{1,9}$/.test(typed) ? records.first({ match: { numero: Number(typed) } }) : undefined)
  );
}

/** What the debtor can pay with his letters, to stand behind the amount that he is asked for. Debts of several people name none. */
export function creditBeside(context: Context, personIds: readonly (string | undefined)[]): string {
  const [id, ...others] = new Set(personIds);
  if (!id || others.length) return "";
  const letters = context.records(CartaCreditoSchema).list({ match: { "pessoa.id": id, situacao: "ABERTA" } });
  const credit = sum(letters.map(({ soTroca, saldo }) => (soTroca ? 0 : saldo)));
  return credit > 0 ? ` (você tem ${formataDinheiro(credit)} em carta de crédito)` : "";
}

type Payer = { id?: string; nome?: string };

/** Whether the user has the letter in his hands: he has just issued it, such as for goods that are being exchanged. */
export const hasIssued = (context: Context, letter: CartaCreditoJson): boolean => isOwnToday(context, letter);

/** Answers as if it did not exist, since numbers are easy to guess. */
const notTheirs = () => invalid("Esta carta de crédito não existe ou não é deste cliente.", "cartaCreditoId");

/** A letter pays for its holder alone, but one that was bought, such as a gift, for whoever brings its code. */
const paysFor = ({ pessoa, formaPagamentoId }: CartaCreditoJson, personId: string | undefined): boolean =>
  pessoa?.id === personId || Boolean(formaPagamentoId);

interface Paid {
  amount: Cents;
  /** The sale or title that is paid. */
  documentId: string;
}

/**
 * The letter that pays: the one that was named, else the payer's only one with a balance. The code on it proves that the
 * customer is there; ids and numbers are known to the staff.
 */
export function letterOf(
  context: Context,
  payer: Payer | undefined,
  reference: string | undefined,
  paid: Paid,
): string {
  const named = reference?.trim() ?? "";
  const letter = findLetter(context, named || ownLetter(context, payer));
  // `spendLetter` refuses a wrong one.
  if (!letter || !paysFor(letter, payer?.id)) return named;
  const isShown = letter.codigo === named.toUpperCase();
  if (!isShown && letter.pessoa?.id !== payer?.id) throw notTheirs();
  if (!isShown && !hasIssued(context, letter)) {
    const amount = formataDinheiro(fromCents(paid.amount));
    const reason = `Informe o código da carta de crédito, que está com o cliente. Sem ele, usar ${amount} precisa de liberação.`;
    demandConsent(context, { credit: "letter", personId: letter.pessoa!.id!, reason, ...paid });
  }
  // Others read the sale, so it does not hold the code.
  return letter.id!;
}

function ownLetter(context: Context, { id, nome = "O cliente" }: Payer = {}): string {
  if (!id) return "";
  const conditions = [
    { fieldName: "pessoa.id", value: id },
    { fieldName: "situacao", value: "ABERTA" },
  ];
  const letters = context.records(CartaCreditoSchema).list({ conditions, orderBy: [{ fieldName: "numero" }] });
  if (letters.length === 1) return letters[0].id!;
  if (!letters.length) throw invalid(`${nome} não tem carta de crédito com saldo.`, "cartaCreditoId");
  const named = letters.map(({ numero, saldo }) => `nº ${numero} com ${formataDinheiro(saldo)}`).join(", ");
  throw invalid(
    `${nome} tem ${letters.length} cartas de crédito: ${named}. Informe o número de uma.`,
    "cartaCreditoId",
  );
}

/** What somebody agrees to for a return, be it cash or a letter. */
const REFUND = "vendas.devolucao.dinheiro";

/**
 * A letter for an exchange pays for anything else after a release alone: nobody knows who had bought what came back. Afterwards all
 * of it does, so that is what is asked for.
 */
export function demandFree(
  context: Context,
  { numero, origemId = "", soTroca }: CartaCreditoJson,
  amount: Cents,
  whole: Cents,
): void {
  if (!soTroca) return;
  const about = `A carta de crédito nº ${numero} é da troca de uma venda sem cliente`;
  if (!context.caller.user) throw invalid(`${about}. Use-a na loja.`, "cartaCreditoId");
  const valor = fromCents(whole);
  const rest = whole > amount ? `, que vale para os ${formataDinheiro(valor)} da carta` : "";
  const reason = `${about}. Pagar com ela ${formataDinheiro(fromCents(amount))} de outra coisa precisa de liberação${rest}.`;
  demandApproval(context, { type: REFUND, recordId: origemId, reason, scope: { valor } });
}

const ownUses = defineEvent({
  key: "financeiro.carta_credito.usos",
  name: "Cartas de crédito usadas por quem conhecia o código",
  description:
    "Quanto cada colega recebeu durante o dia com cartas de crédito que ele mesmo tinha emitido, ou já tinha recebido em outro dia",
  group: "financeiro",
  permission: "financeiro.carta_credito.altera",
});

/** So long an exchange takes, which a letter pays for as soon as it is issued. */
const EXCHANGE = 30 * 60_000;

interface LetterUse {
  /** Id, code or number. */
  reference: string;
  amount: Cents;
  /** The payer, with a letter that `letterOf` allowed him. Without it, the letter is used in its own screen. */
  personId?: string;
  /** Idempotency key, such as the payment's id: the same use is booked once. */
  key?: string;
}

export function spendLetter(
  context: Context,
  { reference, amount, personId, key = newId() }: LetterUse,
): CartaCreditoJson {
  if (amount <= 0) throw invalid("Informe o valor a usar da carta de crédito.", "valor");
  return context.transaction(() => {
    const letter = findLetter(context, reference);
    if (!letter || (personId !== undefined && !paysFor(letter, personId))) throw notTheirs();
    if (letter.historico?.some(({ id }) => id === key)) return letter;
    const left = toCents(letter.saldo) - amount;
    if (letter.situacao === "CANCELADA")
      throw invalid(`A carta de crédito nº ${letter.numero} foi cancelada.`, "cartaCreditoId");
    if (left < 0)
      throw invalid(
        `A carta de crédito nº ${letter.numero} tem ${formataDinheiro(letter.saldo)} de saldo.`,
        "cartaCreditoId",
      );
    // After an exchange, the customer may never have seen the letter itself.
    const origin = letter.origem === "DEVOLUCAO" ? `, da devolução nº ${letter.origemNumero}` : "";
    const credit = `da sua carta de crédito nº ${letter.numero}${origin}`;
    const isTold = Boolean(personId) && tellCreditUsed(context, letter.pessoa!.id!, credit, amount, fromCents(left));
    const isExchange = !letter.impressa && Date.now() - Date.parse(letter.createdAt!) <= EXCHANGE;
    const { user } = context.caller;
    // Whoever has issued it knows the code, and a customer without an address hears of nothing.
    const isAgreed = () => agreedOf(context, REFUND, letter.origemId ?? "") >= amount;
    const isOwn = letter.userId === user?.id && !(isExchange && (isTold || letter.soTroca || isAgreed()));
    // So does whoever has typed it on another day. Customers come back to the same till, so this calls nobody.
    const isKnown = letter.historico?.some(
      ({ usuario, valorUtilizado, createdAt = "" }) =>
        usuario === user?.name && Number(valorUtilizado) > 0 && createdAt < startOf(today()),
    );
    // What an exchange has left of it, its customer may not know of: those who exchange a lot hide nothing behind it.
    const isRest = isOwn && letter.historico?.some(({ valorUtilizado }) => Number(valorUtilizado) > 0);
    const letters = isRest ? "o resto de cartas de crédito" : "cartas de crédito";
    if (isOwn || (isKnown && !isTold))
      tellOfDay(context, ownUses, `pagos com ${letters} que o próprio colega emitiu ou já tinha usado`, {
        what: `Carta nº ${letter.numero}, de ${letter.pessoa?.nome}`,
        amount,
        actionUrl: `/cartas-credito?id=${letter.id}`,
        isUsual: true,
        callsNobody: !isOwn || isExchange,
      });
    return keep(context, letter, left, { id: key, valorUtilizado: fromCents(amount) });
  });
}

/** Raises amount and balance of a letter, such as for further returned goods. Deleted and cancelled letters stay as they are. */
export function raiseLetter(context: Context, id: string, amount: Cents): void {
  const letter = context.records(CartaCreditoSchema).find(id);
  if (!letter || letter.situacao === "CANCELADA") return;
  const raised = { ...letter, valor: fromCents(toCents(letter.valor) + amount), historico: begun(letter) };
  keep(context, raised, toCents(letter.saldo) + amount, { id: newId(), valorUtilizado: 0 });
}

/** Refuses to refund the price of a letter that was used already. */
export function demandUnspent(context: Context, id: string): void {
  const letter = context.records(CartaCreditoSchema).find(id);
  if (letter && letter.situacao !== "CANCELADA" && toCents(letter.saldo) < toCents(letter.valor))
    throw invalid(
      `A carta de crédito nº ${letter.numero} já foi usada, e o que foi pago por ela fica. Para devolver o resto, cancele antes o pagamento que a usou, exclua a carta e receba esse valor de outra forma.`,
    );
}

/** Cancels a letter because its origin was cancelled, unless it was used. A deleted letter is cancelled too, since it could be restored. */
export function cancelLetter(context: Context, id: string): void {
  const entry = context.store.get(CartaCreditoSchema.typeName, context.orgId, id);
  const letter = entry?.data as CartaCreditoJson | undefined;
  if (!letter || letter.situacao === "CANCELADA") return;
  if (toCents(letter.saldo) !== toCents(letter.valor)) {
    throw invalid(
      `A carta de crédito nº ${letter.numero} já foi usada. Cancele antes o pagamento que a usou.`,
      "cartaCreditoId",
    );
  }
  const cancelled = {
    ...letter,
    saldo: 0,
    situacao: "CANCELADA",
    historico: [...begun(letter), entryOf(context, 0, { id: newId(), valorUtilizado: 0 })],
  };
  if (entry!.deletedAt) context.store.put(CartaCreditoSchema.typeName, context.orgId, { ...entry!, data: cancelled });
  else context.records(CartaCreditoSchema).update(id, cancelled);
}

/** Gives a letter to the customer who takes the place of its holder. Refuses if that one has used it. */
export function passLetter(context: Context, id: string, from: string, pessoa: CartaCreditoJson["pessoa"]): void {
  const letter = context.records(CartaCreditoSchema).find(id);
  if (!letter || letter.situacao === "CANCELADA" || letter.pessoa?.id !== from) return;
  const name = `a carta de crédito nº ${letter.numero}`;
  if (toCents(letter.saldo) !== toCents(letter.valor))
    throw invalid(
      `O cliente não pode mais mudar: ${letter.pessoa.nome} já usou ${name}, que recebeu pela devolução. Cancele antes o pagamento que a usou.`,
      "pedido.pessoa",
    );
  if (!pessoa?.id) throw invalid(`Escolha um cliente do cadastro, que recebe ${name} da devolução.`, "pedido.pessoa");
  context.records(CartaCreditoSchema).update(id, { ...letter, pessoa });
}

/** Restores the balance when a payment that used the letter is cancelled. `reference` is its id, code or number. */
export function returnToLetter(context: Context, reference: string, key: string): void {
  const letter = findLetter(context, reference);
  const use = letter?.historico?.find((entry) => entry.id === key);
  if (!letter || !use || letter.historico!.some((entry) => entry.id === `${key}-estorno`)) return;
  const amount = toCents(use.valorUtilizado);
  keep(context, letter, toCents(letter.saldo) + amount, { id: `${key}-estorno`, valorUtilizado: fromCents(-amount) });
}

type History = NonNullable<CartaCreditoJson["historico"]>;

/** The history, which tells by day what was given and used. It begins with what the letter was issued for, once that changes. */
const begun = ({ valor, createdAt, userName, historico = [] }: CartaCreditoJson): History =>
  historico.length
    ? historico
    : [{ id: newId(), createdAt, usuario: userName, valorUtilizado: 0, saldoRestante: valor }];

const entryOf = (context: Context, left: Cents, use: Pick<History[number], "id" | "valorUtilizado">) => ({
  ...use,
  createdAt: new Date().toISOString(),
  usuario: context.caller.user?.name ?? "Sistema",
  saldoRestante: fromCents(left),
});

function keep(
  context: Context,
  letter: CartaCreditoJson,
  left: Cents,
  use: { id: string; valorUtilizado: number },
): CartaCreditoJson {
  return context.records(CartaCreditoSchema).update(letter.id!, {
    ...letter,
    saldo: fromCents(left),
    situacao: letter.situacao === "CANCELADA" ? "CANCELADA" : left > 0 ? "ABERTA" : "UTILIZADA",
    historico: [...(letter.historico ?? []), entryOf(context, left, use)],
  });
}
