/** Credit letters: issued once for each origin, spent up to their balance by their holder, given back when a payment is. */
import { randomInt } from "node:crypto";
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";

// Without letters and digits that look alike.
const SIGNS = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
const newCode = () => Array.from({ length: 10 }, () => SIGNS[randomInt(SIGNS.length)]).join("");

/** Whoever hands out letters takes them as payment. A company without any method gets the usual ones first. */
function acceptLetters(context: Context): void {
  const methods = context.records(PaymentMethodSchema);
  const tipoPagamento = "CARTA CREDITO";
  if (methods.exists() && !methods.exists({ match: { tipoPagamento } }))
    methods.create({ nome: "Carta de crédito", tipoPagamento, disponivelVenda: true });
}

/** Stores a new letter. With an origin (a return) there is one letter for it, whoever asks again. */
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

/** What it was issued for, also where it was deleted since. */
export const valueOfLetter = ({ store, orgId }: Context, id: string): Cents =>
  toCents((store.get(CartaCreditoSchema.typeName, orgId, id)?.data as CartaCreditoJson | undefined)?.valor);

/** Id, then code, then number. */
export function findLetter(context: Context, reference: string): CartaCreditoJson | undefined {
  const typed = reference.trim();
  if (!typed) return undefined;
  const records = context.records(CartaCreditoSchema);
  return (
    records.find(typed) ??
    records.first({ match: { codigo: typed } }) ??
    (/^\d{1,9}$/.test(typed) ? records.first({ match: { numero: Number(typed) } }) : undefined)
  );
}

/** The letter of somebody who pays without naming one: his only one that still has a balance. */
export function ownLetter(context: Context, { id, nome = "O cliente" }: { id?: string; nome?: string } = {}): string {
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

interface LetterUse {
  /** Id, code or number. */
  reference: string;
  amount: Cents;
  /** Who pays; only his own letters count. Nothing: the user spends it in the letter's own screen. */
  personId?: string;
  /** Names the use, such as a payment's id: the same one is booked once. */
  key?: string;
}

export function spendLetter(
  context: Context,
  { reference, amount, personId, key = newId() }: LetterUse,
): CartaCreditoJson {
  if (amount <= 0) throw invalid("Informe o valor a usar da carta de crédito.", "valor");
  return context.transaction(() => {
    const letter = findLetter(context, reference);
    // A stranger's letter is answered like one that does not exist: numbers are easy to guess.
    if (!letter || (personId !== undefined && letter.pessoa?.id !== personId)) {
      throw invalid("Esta carta de crédito não existe ou não é deste cliente.", "cartaCreditoId");
    }
    if (letter.historico?.some(({ id }) => id === key)) return letter;
    const left = toCents(letter.saldo) - amount;
    if (letter.situacao === "CANCELADA")
      throw invalid(`A carta de crédito nº ${letter.numero} foi cancelada.`, "cartaCreditoId");
    if (left < 0)
      throw invalid(
        `A carta de crédito nº ${letter.numero} tem ${formataDinheiro(letter.saldo)} de saldo.`,
        "cartaCreditoId",
      );
    return keep(context, letter, left, { id: key, valorUtilizado: fromCents(amount) });
  });
}

/** More is owed to its holder for the same reason. Who has deleted the letter has settled that otherwise. */
export function raiseLetter(context: Context, id: string, amount: Cents): void {
  const letter = context.records(CartaCreditoSchema).find(id);
  if (!letter || letter.situacao === "CANCELADA") return;
  keep(context, { ...letter, valor: fromCents(toCents(letter.valor) + amount) }, toCents(letter.saldo) + amount, {
    id: newId(),
    valorUtilizado: 0,
  });
}

/** The price of a letter is given back only as long as nobody has bought anything with it. */
export function demandUnspent(context: Context, id: string): void {
  const letter = context.records(CartaCreditoSchema).find(id);
  if (letter && letter.situacao !== "CANCELADA" && toCents(letter.saldo) < toCents(letter.valor))
    throw invalid(
      `A carta de crédito nº ${letter.numero} já foi usada, e o que foi pago por ela fica. Cancele antes o pagamento que a usou.`,
    );
}

/**
 * The reason for the letter has gone; what was spent of it stays spent, so it must not have been. One that was deleted is
 * cancelled as well: it could be restored.
 */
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
  const cancelled = { ...letter, saldo: 0, situacao: "CANCELADA" };
  if (entry!.deletedAt) context.store.put(CartaCreditoSchema.typeName, context.orgId, { ...entry!, data: cancelled });
  else context.records(CartaCreditoSchema).update(id, cancelled);
}

/** A payment that used the letter was taken back; it names the letter as it was typed: by id, code or number. */
export function returnToLetter(context: Context, reference: string, key: string): void {
  const letter = findLetter(context, reference);
  const use = letter?.historico?.find((entry) => entry.id === key);
  if (!letter || !use || letter.historico!.some((entry) => entry.id === `${key}-estorno`)) return;
  const amount = toCents(use.valorUtilizado);
  keep(context, letter, toCents(letter.saldo) + amount, { id: `${key}-estorno`, valorUtilizado: fromCents(-amount) });
}

function keep(
  context: Context,
  letter: CartaCreditoJson,
  left: Cents,
  use: { id: string; valorUtilizado: number },
): CartaCreditoJson {
  const entry = {
    ...use,
    createdAt: new Date().toISOString(),
    usuario: context.caller.user?.name ?? "Sistema",
    saldoRestante: fromCents(left),
  };
  return context.records(CartaCreditoSchema).update(letter.id!, {
    ...letter,
    saldo: fromCents(left),
    situacao: letter.situacao === "CANCELADA" ? "CANCELADA" : left > 0 ? "ABERTA" : "UTILIZADA",
    historico: [...(letter.historico ?? []), entry],
  });
}
