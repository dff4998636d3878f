/** Settles goods returned to a supplier: reduces the payables, and creates a credit for what was paid already. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { fromCents, proportion, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { keysNamed } from "../../../../src/modules/nfe/shared/accessKey.ts";
import { isBilledBefore, isUncharged, lowersDebt, SUPPLIER_ENTRY } from "../../../../src/modules/nfe/shared/codes.ts";
import type { Context } from "../../../core/context.ts";
import { eachOnce } from "../../../core/pick.ts";
import { newId } from "../../../core/records.ts";
import { purchasePlaces } from "../../cash/shared/usualPlaces.ts";
import { isBooked, paidInReais } from "../../titles/shared/debt.ts";
import { CREDIT, setOff, takeBackNotesSetOff } from "../../titles/shared/owedBack.ts";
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
import { isIncoming, keepNote, labelOf, noteEvent, notes, orNoted } from "./notes.ts";

/** Origin of payables made by accepted notes. */
export const PURCHASE = "NFE_ENTRADA";
const EVENT = "CONTAS_PAGAR";

/** The supplier's notes that this one names. */
export function purchasesNamed(context: Context, note: NfeJson): NfeJson[] {
  const chave = keysNamed(note);
  return chave.length ? notes(context).list({ match: { tipo: "nfeentrada", chave } }) : [];
}

/** The notes that charge what this one delivers: itself, unless the goods were billed ahead. */
function billsOf(context: Context, note: NfeJson): NfeJson[] {
  const bills = isBilledBefore(note) ? purchasesNamed(context, note) : [];
  return bills.length ? bills : [note];
}

/** The purchases that a note reduces: returned by the company's note, or reduced by one of the supplier. */
function purchasesOf(context: Context, note: NfeJson): NfeJson[] {
  const { finalidadeEmissao, tipoOperacao, naturezaOperacao } = note;
  const isLess = isIncoming(note) ? lowersDebt(naturezaOperacao) : finalidadeEmissao === "dev" && tipoOperacao !== "e";
  const delivered = isLess ? purchasesNamed(context, note) : [];
  return eachOnce(delivered.flatMap((one) => billsOf(context, one)));
}

const payablesOf = (context: Context, purchases: readonly NfeJson[]): ContasJson[] =>
  purchases.flatMap(({ id }) => titlesOf(context, PURCHASE, id!));

/** Short text for why the debt is reduced. */
const reasonOf = (note: NfeJson) => (isIncoming(note) ? note.naturezaOperacao! : "Devolução");

const inReais = (cents: Cents) => formataDinheiro(fromCents(cents));

/** Members of the purchase's payable for a title on the same goods. */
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

function notesNaming(context: Context, named: readonly NfeJson[]): NfeJson[] {
  const value = named.flatMap(({ chave }) => chave || []).join(",");
  return value
    ? notes(context).list({ conditions: [{ fieldName: "referencias[*].chave", operator: "IN", value }] })
    : [];
}

/** Notes that return or reduce one of these purchases, also those on the deliveries of what was billed ahead. */
const takenOff = (context: Context, purchases: readonly NfeJson[]): NfeJson[] => {
  const own = notesNaming(context, purchases);
  const ofDeliveries = notesNaming(
    context,
    own.filter((note) => isIncoming(note) && isBilledBefore(note)),
  );
  return eachOnce([...own, ...ofDeliveries]).filter((note) =>
    isIncoming(note)
      ? note.situacao === "ACEITA" && lowersDebt(note.naturezaOperacao)
      : note.situacao === "AUTORIZADA" && note.finalidadeEmissao === "dev",
  );
};

/** What a note is worth without goods that were never charged, such as returnable bottles and free pieces. */
function chargedIn({ total, produtos = [] }: NfeJson, purchases: readonly NfeJson[]): Cents {
  const bought = new Map(purchases.flatMap((one) => one.produtos ?? []).map((item) => [item.id, item]));
  // Sent along, and not sold: also what the supplier bills has such codes now and then.
  const isSentAlong = (item: NfeProdutoJson) => /^.9/.test((bought.get(item.referenciaId) ?? item).cfop ?? "");
  const alongside = produtos.filter(isSentAlong).reduce((cents, item) => cents + toCents(item.total), 0);
  const unbilled = purchases.reduce(
    (cents, one) => cents + toCents(one.total) - toCents(sum((one.duplicatas ?? []).map(({ valor }) => valor))),
    0,
  );
  return toCents(total) - Math.min(alongside, Math.max(0, unbilled));
}

/** The amount to settle. A supplier's note that takes goods back first confirms what the company has sent back already. */
function amountOf(context: Context, note: NfeJson, purchases: readonly NfeJson[]): Cents {
  const total = chargedIn(note, purchases);
  if (!isIncoming(note)) return total;
  const others = takenOff(context, purchases).filter(({ id }) => id !== note.id);
  const sumOf = (list: readonly NfeJson[]) => list.reduce((cents, one) => cents + chargedIn(one, purchases), 0);
  const confirms = (one: NfeJson) => isIncoming(one) && one.naturezaOperacao === SUPPLIER_ENTRY;
  const confirmed = sumOf(others.filter(confirms));
  const sentBack = sumOf(others.filter((one) => !isIncoming(one)));
  const taken = sumOf(others.filter((one) => !confirms(one))) + Math.max(0, confirmed - sentBack);
  const beyond = confirms(note) ? total - Math.max(0, sentBack - confirmed) : total;
  return Math.max(0, Math.min(beyond, sumOf(purchases) - taken));
}

/** Value of the goods, reduced if a part of the debt was waived. */
function worthOf(context: Context, note: NfeJson, purchases: readonly NfeJson[]): Cents {
  const owed = titles(context).list({ match: { origem: PURCHASE, origemId: purchases.map(({ id }) => id!) } });
  const { money, returned, owed: open } = inAll(owed.map((title) => givenForTitle(context, title)));
  return proportion(
    amountOf(context, note, purchases),
    Math.round(money + returned + open),
    owed.reduce((cents, { valor }) => cents + toCents(valor), 0),
  );
}

/** The supplier owes so much from now on. Answers a text on it. */
function oweBack(context: Context, note: NfeJson, like: readonly ContasJson[], amount: Cents): string {
  const [made] = makeTitles(context, { tipo: "rec", origem: CREDIT, origemId: note.id! }, [
    {
      ...likePurchase(note, like),
      key: "credito",
      valor: fromCents(amount),
      descricao: `${labelOf(note)}: mercadorias devolvidas ao fornecedor`,
    },
  ]);
  return `${inReais(amount)} a receber do fornecedor na conta nº ${made.numero}`;
}

/**
 * What goes back of purchases that no bill stands for: they were paid at once, or are older than the company's work with the system. Nothing is owed
 * for what was given, lent or transferred.
 */
function paidElsewhere(note: NfeJson, purchases: readonly NfeJson[]): Cents {
  const isOwn = !isIncoming(note) && note.finalidadeEmissao === "dev" && note.tipoOperacao !== "e";
  if (!isOwn || purchases.some((one) => one.situacao !== "ACEITA" || isBilledBefore(one))) return 0;
  const bought = new Map(purchases.flatMap((one) => one.produtos ?? []).map((item) => [item.id, item]));
  const items = note.produtos ?? [];
  const isFree = (item: NfeProdutoJson) => isUncharged(item) || isUncharged(bought.get(item.referenciaId) ?? {});
  const free = items.filter(isFree);
  return free.length === items.length ? 0 : toCents(note.total) - toCents(sum(free.map(({ total }) => total)));
}

/** Settles the amount, and answers a text on how. */
function settle(
  context: Context,
  note: NfeJson,
  purchases: readonly NfeJson[],
  payables: readonly ContasJson[],
): string {
  const told: string[] = [];
  let rest = worthOf(context, note, purchases);
  if (!rest && isIncoming(note)) return "confirma o que a empresa já devolveu, e nada muda no que ela deve";
  const living = withSuccessors(context, payables).filter(({ situacao }) => situacao === "PENDENTE");
  // What is due by now was mostly paid whole, though nobody has read that in the bank's file yet.
  const isDue = ({ vencimento }: ContasJson) => dayOf(vencimento!) <= today();
  const byDue = living.toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!));
  for (const title of [...byDue.filter((one) => !isDue(one)), ...byDue.filter(isDue)]) {
    const amount = Math.min(rest, toCents(title.valorAberto));
    if (amount <= 0) continue;
    lowerPayable(context, title.id!, {
      // A supplier's note may be accepted again after that was undone.
      id: `${note.id}:${newId()}`,
      amount,
      reason: `${reasonOf(note)}, ${labelOf(note)}`,
    });
    told.push(`${inReais(amount)} a menos na conta a pagar nº ${title.numero}`);
    rest -= amount;
  }
  if (rest > 0) told.push(oweBack(context, note, payables, rest));
  return told.join(", ");
}

function oweAnew(
  context: Context,
  note: NfeJson,
  payables: readonly ContasJson[],
  amount: Cents,
  descricao: string,
): ContasJson {
  const [made] = makeTitles(context, { tipo: "pag", origem: PURCHASE, origemId: payables[0].origemId ?? note.id! }, [
    { ...likePurchase(note, payables), key: note.id!, valor: fromCents(amount), descricao },
  ]);
  return made;
}
const owedAgain = ({ numero, valor }: ContasJson) => `${inReais(toCents(valor))} de novo a pagar na conta nº ${numero}`;

/** The payments by which a note has reduced payables. Others were moved from a cancelled invoice, and still have its id. */
const isFrom =
  ({ id }: NfeJson) =>
  (payment: PagamentoJson): boolean =>
    isBooked(payment) && payment.id!.startsWith(`${id}:`);

/** What returned goods have taken off an open payable. */
const offFor = (context: Context, { pagamentos = [] }: ContasJson) =>
  pagamentos.flatMap((payment) => {
    const [noteId = ""] = payment.id!.split(":");
    const note = isBooked(payment) && payment.valorDesconto ? notes(context).find(noteId) : undefined;
    return note ? { note, payment } : [];
  });

export const returnedOff = (context: Context, title: ContasJson): Cents =>
  offFor(context, title).reduce((cents, { payment }) => cents + toCents(payment.valorDesconto), 0);

/** The company pays the whole bill, though goods of it went back: these the supplier owes now. Answers the payable. */
export function oweReturned(context: Context, title: ContasJson): ContasJson {
  for (const { note, payment } of offFor(context, title)) {
    cancelPayment(context, title.id!, payment.id!, "A conta foi paga inteira");
    makeTitles(context, { tipo: "rec", origem: CREDIT, origemId: note.id! }, [
      {
        ...likePurchase(note, [title]),
        key: payment.id!,
        valor: payment.valorDesconto,
        descricao: `${labelOf(note)}: mercadorias devolvidas ao fornecedor`,
      },
    ]);
  }
  return titles(context).get(title.id!);
}

/** Restores the debt: in the old payables or, if these were paid or the credit was used, in a new one. */
function owe(context: Context, note: NfeJson, payables: readonly ContasJson[]): string {
  const { id = "" } = note;
  const reason = `${labelOf(note)} cancelada`;
  let rest: Cents = 0;
  for (const title of withSuccessors(context, payables)) {
    for (const lowered of title.pagamentos?.filter(isFrom(note)) ?? []) {
      if (title.faturaId) rest += toCents(paidInReais(title, { ...lowered, valor: lowered.valorDesconto }));
      else cancelPayment(context, title.id!, lowered.id!, reason);
    }
  }
  const [credit] = titlesOf(context, CREDIT, id);
  if (credit?.faturaId || credit?.pagamentos?.some(isBooked)) rest += toCents(credit.valor);
  else takeBackTitles(context, { origem: CREDIT, origemId: id }, reason);
  return rest ? owedAgain(oweAnew(context, note, payables, rest, `${reason}: mercadorias que ficaram`)) : "";
}

function told(context: Context, note: NfeJson, step: () => string, failure: string): NfeJson {
  let text = "";
  const kept = orNoted(context, note, () => void (text = step()), EVENT, failure);
  return text
    ? { ...kept, eventos: [...(kept.eventos ?? []), noteEvent(context, EVENT, `${reasonOf(note)}: ${text}.`)] }
    : kept;
}

/** Supplier's notes that have reduced this purchase. */
export const supplierPapersOf = (context: Context, note: NfeJson): NfeJson[] =>
  takenOff(context, [note]).filter(isIncoming);

/** The payables of what a return gives back; or, where none stands for it and the supplier owes it, one like theirs. */
function returnedFrom(context: Context, back: NfeJson): ContasJson[] {
  const payables = payablesOf(context, purchasesOf(context, back));
  return payables.length || !titlesOf(context, CREDIT, back.id!).length ? payables : [purchasePlaces(context, false)];
}

/** Returns that the supplier refused, and whose goods came back with this note. */
function refusedBy(context: Context, note: NfeJson): NfeJson[] {
  const chave = note.finalidadeEmissao === "dev" && note.tipoOperacao === "e" ? keysNamed(note) : [];
  return chave.length ? notes(context).list({ match: { tipo: "nfe", finalidadeEmissao: "dev", chave } }) : [];
}

/** Refused goods are owed again; where the supplier still owes for them, neither owes anything. */
function oweRefused(
  context: Context,
  note: NfeJson,
  returns: readonly NfeJson[],
  payables: readonly ContasJson[],
): string {
  const amount = toCents(note.total);
  const made = oweAnew(context, note, payables, amount, `${labelOf(note)}: mercadorias que o fornecedor recusou`);
  const credit = returns
    .flatMap(({ id }) => titlesOf(context, CREDIT, id!))
    .find(({ situacao }) => situacao === "PENDENTE");
  if (credit) setOff(context, made.id!, credit.id!, Math.min(amount, toCents(credit.valorAberto)));
  return owedAgain(made);
}

export function withSupplierCredit(context: Context, note: NfeJson): NfeJson {
  const returns = refusedBy(context, note);
  const refused = returns.flatMap((back) => returnedFrom(context, back));
  if (refused.length)
    return told(
      context,
      note,
      () => oweRefused(context, note, returns, refused),
      "As contas a pagar ficaram como estavam: ",
    );
  const purchases = purchasesOf(context, note);
  const payables = payablesOf(context, purchases);
  if (payables.length)
    return told(
      context,
      note,
      () => settle(context, note, purchases, payables),
      "As contas a pagar ficaram como estavam: ",
    );
  const paid = paidElsewhere(note, purchases);
  if (paid > 0)
    return told(
      context,
      note,
      () => oweBack(context, note, [purchasePlaces(context, false)], paid),
      "O fornecedor não ficou devendo o valor: ",
    );
  const text = "Outra nota do fornecedor cobra esta mercadoria. As contas a pagar dela ficaram como estavam.";
  return purchases.some(isBilledBefore)
    ? { ...note, eventos: [...(note.eventos ?? []), noteEvent(context, EVENT, text)] }
    : note;
}

export function withoutSupplierCredit(context: Context, note: NfeJson): NfeJson {
  const reason = `${labelOf(note)} cancelada`;
  const refused = refusedBy(context, note).flatMap((back) => returnedFrom(context, back));
  for (const origemId of new Set(refused.map((one) => one.origemId ?? note.id!))) {
    const anew = titlesOf(context, PURCHASE, origemId).filter(({ origemChave }) =>
      origemChave?.endsWith(`:${note.id}`),
    );
    takeBackNotesSetOff(context, anew, note.id!, reason);
    takeBackTitles(context, { origem: PURCHASE, origemId, keys: [note.id!] }, reason);
  }
  const payables = returnedFrom(context, note);
  return payables.length
    ? told(context, note, () => owe(context, note, payables), "O valor devolvido não voltou às contas a pagar: ")
    : note;
}

/** What the supplier has let off before his purchase was accepted comes off its payables now. */
export function settleEarlierPapers(context: Context, purchase: NfeJson): void {
  for (const paper of supplierPapersOf(context, purchase)) {
    const payables = withSuccessors(context, payablesOf(context, purchasesOf(context, paper)));
    const isSettled =
      titlesOf(context, CREDIT, paper.id!).length > 0 ||
      payables.some(({ pagamentos = [] }) => pagamentos.some(isFrom(paper)));
    if (!isSettled) keepNote(context, withSupplierCredit(context, paper));
  }
}
