/** Goods that go back to their supplier are no longer owed to him. What was paid for them already, he owes. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { fromCents, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { givenForTitle, inAll } from "../../titles/shared/given.ts";
import { livingOf } from "../../titles/shared/successors.ts";
import { cancelPayment, lowerPayable, makeTitles, takeBackTitles, titles, titlesOf } from "../../titles/shared/titles.ts";
import { labelOf, noteEvent, notes, orNoted } from "./notes.ts";
import { returnsOf } from "./returns.ts";

/** Origin of the payables that accepted notes make. */
export const PURCHASE = "NFE_ENTRADA";
/** Origin of what suppliers owe for goods that went back. */
export const CREDIT = "DEVOLUCAO_COMPRA";
const EVENT = "CONTAS_PAGAR";

/** The notes with which the goods had come. */
function purchasesOf(context: Context, { finalidadeEmissao, tipoOperacao, referencias = [] }: NfeJson): NfeJson[] {
  const chave = finalidadeEmissao === "dev" && tipoOperacao !== "e" ? referencias.flatMap(({ chave = "" }) => chave || []) : [];
  return chave.length ? notes(context).list({ match: { tipo: "nfeentrada", chave } }) : [];
}

const payablesOf = (context: Context, purchases: readonly NfeJson[]): ContasJson[] => purchases.flatMap(({ id }) => titlesOf(context, PURCHASE, id!));
const openOf = (context: Context, payables: readonly ContasJson[]): ContasJson[] => {
  const living = new Map(payables.flatMap((title) => livingOf(context, title)).map((title) => [title.id, title]));
  return [...living.values()].filter(({ situacao }) => situacao === "PENDENTE").toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!));
};

const paymentId = (note: NfeJson, title: ContasJson) => `${note.id}:${title.id}`;

const inReais = (cents: Cents) => formataDinheiro(fromCents(cents));

/** Answers what became of the money, in words. */
function settle(context: Context, note: NfeJson, purchases: readonly NfeJson[], payables: readonly ContasJson[]): string {
  const { id = "", numero, pessoa, total } = note;
  const { money, owed } = inAll(payables.map((title) => givenForTitle(context, title)));
  const others = new Set(purchases.flatMap((purchase) => returnsOf(context, purchase)).flatMap((other) => (other.id === id ? [] : other.id!)));
  const credited = toCents(sum([...others].flatMap((other) => titlesOf(context, CREDIT, other)).map(({ valor }) => valor)));
  let rest = Math.min(toCents(total), owed + Math.max(0, money - credited));
  const told: string[] = [];
  let open = Math.min(rest, owed);
  for (const title of openOf(context, payables)) {
    const amount = Math.min(open, toCents(title.valorAberto));
    if (amount <= 0) continue;
    lowerPayable(context, title.id!, { id: paymentId(note, title), amount, reason: `Devolução, ${labelOf(note)}` });
    told.push(`${inReais(amount)} a menos na conta a pagar nº ${title.numero}`);
    open -= amount;
    rest -= amount;
  }
  if (rest > 0) {
    const [{ planoContaId, planoContaNome, centroCustoId, centroCustoNome }] = payables;
    const [credit] = makeTitles(context, { tipo: "rec", origem: CREDIT, origemId: id }, [{
      key: "credito", valor: fromCents(rest), descricao: `${labelOf(note)}: mercadorias devolvidas ao fornecedor`, numDocumento: String(numero),
      pessoaId: pessoa?.id, pessoaNome: pessoa?.nome, pessoaCpfCnpj: pessoa?.cpfCnpj, planoContaId, planoContaNome, centroCustoId, centroCustoNome,
    }]);
    told.push(`${inReais(rest)} a receber do fornecedor na conta nº ${credit.numero}`);
  }
  return told.join(", ");
}

export function withSupplierCredit(context: Context, note: NfeJson): NfeJson {
  const purchases = purchasesOf(context, note);
  const payables = payablesOf(context, purchases);
  if (!payables.length) return note;
  let told = "";
  const kept = orNoted(context, note, () => void (told = settle(context, note, purchases, payables)), EVENT, "As contas a pagar ficaram como estavam: ");
  return told ? { ...kept, eventos: [...(kept.eventos ?? []), noteEvent(context, EVENT, `Devolução: ${told}.`)] } : kept;
}

/** The return was cancelled: its goods are owed again. */
export function withoutSupplierCredit(context: Context, note: NfeJson): NfeJson {
  const payables = payablesOf(context, purchasesOf(context, note));
  const reason = `${labelOf(note)} cancelada`;
  const takeBack = () => {
    for (const { id = "" } of [...payables, ...payables.flatMap((title) => livingOf(context, title))]) {
      const title = titles(context).get(id);
      cancelPayment(context, id, paymentId(note, title), reason);
    }
    takeBackTitles(context, { origem: CREDIT, origemId: note.id! }, reason);
  };
  return payables.length ? orNoted(context, note, takeBack, EVENT, "O valor devolvido não voltou às contas a pagar: ") : note;
}
