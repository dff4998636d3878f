/** Goods that go back to their supplier are no longer owed to him. What was paid for them already, he owes. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { fromCents, proportion, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { lowersDebt } from "../../../../src/modules/nfe/shared/codes.ts";
import type { Context } from "../../../core/context.ts";
import { isBooked, paidInReais } from "../../titles/shared/debt.ts";
import { givenForTitle, inAll } from "../../titles/shared/given.ts";
import { withSuccessors } from "../../titles/shared/successors.ts";
import {
  cancelPayment,
  lowerPayable,
  makeTitles,
  takeBackTitles,
  titles,
  titlesOf,
} from "../../titles/shared/titles.ts";
import { isIncoming, labelOf, noteEvent, notes, orNoted } from "./notes.ts";

/** Origin of the payables that accepted notes make. */
export const PURCHASE = "NFE_ENTRADA";
/** Origin of what suppliers owe for goods that went back. */
export const CREDIT = "DEVOLUCAO_COMPRA";
const EVENT = "CONTAS_PAGAR";

/** The notes with which the goods had come that one's own return gives back, or the supplier's own note takes off. */
function purchasesOf(context: Context, note: NfeJson): NfeJson[] {
  const { finalidadeEmissao, tipoOperacao, naturezaOperacao, referencias = [] } = note;
  const isLess = isIncoming(note) ? lowersDebt(naturezaOperacao) : finalidadeEmissao === "dev" && tipoOperacao !== "e";
  const chave = isLess ? referencias.flatMap(({ chave = "" }) => chave || []) : [];
  return chave.length ? notes(context).list({ match: { tipo: "nfeentrada", chave } }) : [];
}

const payablesOf = (context: Context, purchases: readonly NfeJson[]): ContasJson[] =>
  purchases.flatMap(({ id }) => titlesOf(context, PURCHASE, id!));

const paymentId = (note: NfeJson, title: ContasJson) => `${note.id}:${title.id}`;

/** What takes it off, in a word. */
const reasonOf = (note: NfeJson) => (isIncoming(note) ? note.naturezaOperacao! : "Devolução");

const inReais = (cents: Cents) => formataDinheiro(fromCents(cents));

/** What a title over these goods has of the purchase. */
const likePurchase = (
  { numero, pessoa }: NfeJson,
  [{ planoContaId, planoContaNome, centroCustoId, centroCustoNome }]: readonly ContasJson[],
): ContasJson => ({
  numDocumento: String(numero),
  pessoaId: pessoa?.id,
  pessoaNome: pessoa?.nome,
  pessoaCpfCnpj: pessoa?.cpfCnpj,
  planoContaId,
  planoContaNome,
  centroCustoId,
  centroCustoNome,
});

/** Notes that name one of these, with which something went back or was taken off. */
const takenOff = (context: Context, purchases: readonly NfeJson[]): NfeJson[] => {
  const value = purchases.flatMap(({ chave }) => chave || []).join(",");
  const found = value
    ? notes(context).list({ conditions: [{ fieldName: "referencias[*].chave", operator: "IN", value }] })
    : [];
  return found.filter((note) =>
    isIncoming(note)
      ? note.situacao === "ACEITA" && lowersDebt(note.naturezaOperacao)
      : note.situacao === "AUTORIZADA" && note.finalidadeEmissao === "dev",
  );
};

/** A supplier may say with a note of his own what a return has said already. */
function amountOf(context: Context, note: NfeJson, purchases: readonly NfeJson[]): Cents {
  if (!isIncoming(note)) return toCents(note.total);
  const others = takenOff(context, purchases).filter(({ id }) => id !== note.id);
  const left = sum(purchases.map(({ total }) => total)) - sum(others.map(({ total }) => total));
  return Math.max(0, Math.min(toCents(note.total), toCents(left)));
}

/** What the goods were worth in the end: of a debt that was let off in part, the supplier gives back less. */
function worthOf(context: Context, note: NfeJson, purchases: readonly NfeJson[]): Cents {
  const owed = titles(context).list({ match: { origem: PURCHASE, origemId: purchases.map(({ id }) => id!) } });
  const { money, returned, owed: open } = inAll(owed.map((title) => givenForTitle(context, title)));
  return proportion(
    amountOf(context, note, purchases),
    Math.round(money + returned + open),
    owed.reduce((cents, { valor }) => cents + toCents(valor), 0),
  );
}

/** Answers what became of the money, in words. */
function settle(
  context: Context,
  note: NfeJson,
  purchases: readonly NfeJson[],
  payables: readonly ContasJson[],
): string {
  const told: string[] = [];
  let rest = worthOf(context, note, purchases);
  const living = withSuccessors(context, payables).filter(({ situacao }) => situacao === "PENDENTE");
  for (const title of living.toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!))) {
    const amount = Math.min(rest, toCents(title.valorAberto));
    if (amount <= 0) continue;
    lowerPayable(context, title.id!, {
      id: paymentId(note, title),
      amount,
      reason: `${reasonOf(note)}, ${labelOf(note)}`,
    });
    told.push(`${inReais(amount)} a menos na conta a pagar nº ${title.numero}`);
    rest -= amount;
  }
  if (rest > 0) {
    const [made] = makeTitles(context, { tipo: "rec", origem: CREDIT, origemId: note.id! }, [
      {
        ...likePurchase(note, payables),
        key: "credito",
        valor: fromCents(rest),
        descricao: `${labelOf(note)}: mercadorias devolvidas ao fornecedor`,
      },
    ]);
    told.push(`${inReais(rest)} a receber do fornecedor na conta nº ${made.numero}`);
  }
  return told.join(", ");
}

function oweAnew(
  context: Context,
  note: NfeJson,
  payables: readonly ContasJson[],
  amount: Cents,
  descricao: string,
): string {
  const [made] = makeTitles(context, { tipo: "pag", origem: PURCHASE, origemId: payables[0].origemId! }, [
    { ...likePurchase(note, payables), key: note.id!, valor: fromCents(amount), descricao },
  ]);
  return `${inReais(amount)} de novo a pagar na conta nº ${made.numero}`;
}

/** The goods are owed again: where they were, or in a payable of their own once that has moved on, or the credit was used. */
function owe(context: Context, note: NfeJson, payables: readonly ContasJson[]): string {
  const { id = "" } = note;
  const reason = `${labelOf(note)} cancelada`;
  let rest: Cents = 0;
  for (const title of withSuccessors(context, payables)) {
    // One that came over from a cancelled invoice still names that one.
    const isOwn = (payment: PagamentoJson) => isBooked(payment) && payment.id!.startsWith(`${id}:`);
    for (const lowered of title.pagamentos?.filter(isOwn) ?? []) {
      if (title.faturaId) rest += toCents(paidInReais(title, { ...lowered, valor: lowered.valorDesconto }));
      else cancelPayment(context, title.id!, lowered.id!, reason);
    }
  }
  const [credit] = titlesOf(context, CREDIT, id);
  if (credit?.faturaId || credit?.pagamentos?.some(isBooked)) rest += toCents(credit.valor);
  else takeBackTitles(context, { origem: CREDIT, origemId: id }, reason);
  return rest ? oweAnew(context, note, payables, rest, `${reason}: mercadorias que ficaram`) : "";
}

function told(context: Context, note: NfeJson, step: () => string, failure: string): NfeJson {
  let text = "";
  const kept = orNoted(context, note, () => void (text = step()), EVENT, failure);
  return text
    ? { ...kept, eventos: [...(kept.eventos ?? []), noteEvent(context, EVENT, `${reasonOf(note)}: ${text}.`)] }
    : kept;
}

/** The supplier's notes that have taken something off this purchase. */
export const supplierPapersOf = (context: Context, note: NfeJson): NfeJson[] =>
  takenOff(context, [note]).filter(isIncoming);

/** Payables of goods that had gone back, and that the supplier did not take: they came home with this note. */
function refusedOf(context: Context, { finalidadeEmissao, tipoOperacao, referencias = [] }: NfeJson): ContasJson[] {
  const chave =
    finalidadeEmissao === "dev" && tipoOperacao === "e" ? referencias.flatMap(({ chave = "" }) => chave) : [];
  const returns = chave.length ? notes(context).list({ match: { tipo: "nfe", finalidadeEmissao: "dev", chave } }) : [];
  return payablesOf(
    context,
    returns.flatMap((back) => purchasesOf(context, back)),
  );
}

export function withSupplierCredit(context: Context, note: NfeJson): NfeJson {
  const refused = refusedOf(context, note);
  if (refused.length)
    return told(
      context,
      note,
      () =>
        oweAnew(context, note, refused, toCents(note.total), `${labelOf(note)}: mercadorias que o fornecedor recusou`),
      "As contas a pagar ficaram como estavam: ",
    );
  const purchases = purchasesOf(context, note);
  const payables = payablesOf(context, purchases);
  return payables.length
    ? told(context, note, () => settle(context, note, purchases, payables), "As contas a pagar ficaram como estavam: ")
    : note;
}

export function withoutSupplierCredit(context: Context, note: NfeJson): NfeJson {
  for (const { origemId = "" } of refusedOf(context, note))
    takeBackTitles(context, { origem: PURCHASE, origemId, keys: [note.id!] }, `${labelOf(note)} cancelada`);
  const payables = payablesOf(context, purchasesOf(context, note));
  return payables.length
    ? told(context, note, () => owe(context, note, payables), "O valor devolvido não voltou às contas a pagar: ")
    : note;
}
