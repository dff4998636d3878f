/** What is left to do in sales and debts once a note of services stands in the place of another one. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { inNameOf, owes } from "../nfe/shared/noteDebts.ts";
import { ordersOf } from "../nfe/shared/noteSales.ts";
import { orders } from "../orders/shared/orders.ts";
import { debtsOfSale, openDebtsOfSale } from "../orders/shared/saleTitles.ts";
import { withSuccessors } from "../titles/shared/successors.ts";
import { adviseOnDecision } from "./shared/emission.ts";
import { otherwiseSold } from "./shared/fromOrders.ts";
import { notes } from "./shared/notes.ts";

/** Tells the user if the new note's amount differs from its sale, whose debt has to be corrected. */
function whatIsLeft(context: Context, note: NfseJson): string {
  const { sales = [], total = 0 } = otherwiseSold(context, note) ?? {};
  if (!sales.length) return "";
  const labels = sales.map((order) => documentLabel(order)).join(" e ");
  const facts = `${labels} ainda cobra ${formataDinheiro(total)} por estes serviços, e a nova nota é de ${formataDinheiro(note.total)}.`;
  if (sales.every(({ situacao }) => situacao === "PENDENTE"))
    return `${facts} Corrija os serviços também na venda, para que o cliente deva o valor da nota.`;
  const gap = toCents(total) - toCents(note.total);
  if (gap < 0) return `${facts} Cobre do cliente mais ${formataDinheiro(fromCents(-gap))}.`;
  // Days of a contract that nobody has served were given back with its balance.
  const less = gap - sales.reduce((sum, { contract }) => sum + Math.max(0, toCents(contract?.acertado)), 0);
  if (less <= 0) return "";
  // What it has not given back yet lowers debts first.
  if (less <= sales.reduce((sum, { contract }) => sum - Math.min(0, toCents(contract?.balance)), 0))
    return `${facts} Use "Acertar saldo" no contrato: o crédito baixa o que o cliente deve, e o resto é devolvido.`;
  const debts = sales.flatMap((order) => debtsOfSale(context, order));
  const open = withSuccessors(context, debts)
    .filter(({ situacao, valorAberto }) => situacao === "PENDENTE" && toCents(valorAberto) > 0)
    .sort((a, b) => Number(a.numero) - Number(b.numero));
  const enough = open.find(({ valorAberto }) => toCents(valorAberto) >= less);
  const lowered = enough ? [enough] : open;
  const owed = lowered.reduce((sum, { valorAberto }) => sum + toCents(valorAberto), 0);
  const numbers = new Intl.ListFormat("pt-BR").format(lowered.map(({ numero }) => String(numero)));
  const steps = [
    owed > 0 &&
      `Dê a ele um desconto de ${formataDinheiro(fromCents(Math.min(less, owed)))} ${lowered.length === 1 ? "na conta" : "nas contas"} nº ${numbers}.`,
    less > owed &&
      `Devolva a ele ${formataDinheiro(fromCents(less - owed))}, ou deixe esse valor em uma carta de crédito.`,
  ];
  return [facts, ...steps.filter(Boolean)].join(" ");
}

/** Names sales that the replaced note had, and that nobody has cancelled: they are charged without a note. */
function leftOut(context: Context, original: NfseJson, next: NfseJson): string {
  const sales = ordersOf(original)
    .filter((id) => !ordersOf(next).includes(id))
    .flatMap((id) => orders(context).find(id) ?? [])
    .filter(({ situacao }) => situacao !== "CANCELADO");
  if (!sales.length) return "";
  const names = new Intl.ListFormat("pt-BR").format(sales.map((order) => documentLabel(order)));
  return `Sem nota: ${names}. Cancele o que não foi prestado, ou gere outra nota.`;
}

/** A note for somebody else leaves the debt with whom the sale names: he would be asked for what another one pays. */
function owedByFormer(context: Context, original: NfseJson, next: NfseJson): string {
  const { tomador } = next;
  if (!tomador?.cpfCnpj || tomador.cpfCnpj === original.tomador?.cpfCnpj) return "";
  const sales = ordersOf(next).flatMap((id) => orders(context).find(id) ?? []);
  const debt = sales.flatMap((order) => openDebtsOfSale(context, order)).find((title) => !owes(title, next));
  if (debt) return inNameOf(debt.pessoaNome, tomador.nome);
  const open = sales.find(({ situacao, pessoa }) => situacao === "PENDENTE" && pessoa?.cpfCnpj !== tomador.cpfCnpj);
  const label = open && documentLabel(open);
  return label
    ? `${label} continua em nome de ${open.pessoa?.nome || "ninguém"}: troque o cliente também na venda.`
    : "";
}

/** In words for the user; empty if the sales say the same as the new note. */
export const replacementNews = (context: Context, original: NfseJson, next: NfseJson): string =>
  [whatIsLeft(context, next), owedByFormer(context, original, next), leftOut(context, original, next)]
    .filter(Boolean)
    .join(" ");

adviseOnDecision((context, note) => {
  const { eSubstituidora, nfseIdSubstituida = "" } = note.notaSubstituta ?? {};
  const original = eSubstituidora && note.situacao === "SITUACAO_AUTORIZADA" && notes(context).find(nfseIdSubstituida);
  return original ? replacementNews(context, original, note) : "";
});
