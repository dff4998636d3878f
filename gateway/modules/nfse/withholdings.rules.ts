/** Reduces the sale's titles by withheld taxes, which the customer pays to the tax office and not to the company. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fromCents, share, toCents, type Cents } from "../../../src/core/money/money.ts";
import { serviceNotesOn } from "../../../src/modules/orders/shared/notes.ts";
import { isEffective, openCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { ordersOf } from "../nfe/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { orders } from "../orders/shared/orders.ts";
import { debtsOfSale, givenFor } from "../orders/shared/saleTitles.ts";
import { isBooked } from "../titles/shared/debt.ts";
import { followSale } from "../titles/shared/receivables.ts";
import { withSuccessors } from "../titles/shared/successors.ts";
import { lowerPayable, raisePayable } from "../titles/shared/titles.ts";
import { followCancellations } from "./shared/cancellation.ts";
import { afterDecision } from "./shared/emission.ts";
import { keepNote, noteEvent, notes } from "./shared/notes.ts";

const KEY = "nfse-";
const keyOf = ({ id = "" }: NfseJson) => KEY + id;
const salesOf = (context: Context, note: NfseJson) => ordersOf(note).flatMap((id) => orders(context).find(id) ?? []);
/** The sales' titles, with invoices and renegotiated instalments that replace them. */
const titlesFor = (context: Context, note: NfseJson) =>
  withSuccessors(
    context,
    salesOf(context, note).flatMap((order) => debtsOfSale(context, order)),
  );

const isPaidAtSight = (context: Context, note: NfseJson): boolean => {
  const sales = salesOf(context, note);
  return sales.length > 0 && sales.every((order) => openCents(order) <= 0 && givenFor(context, order).money > 0);
};

const told = (context: Context, note: NfseJson, text: string): NfseJson => ({
  ...note,
  eventos: [...(note.eventos ?? []), noteEvent(context, "TIPO_EVENTO_NFSE_NAO_ESPECIFICADO", "", text)],
});

/** Reduces the debt, once for each note, whether note or debt came first. Answers what the customer has paid too much, if he had paid already. */
function lowerDebts(context: Context, note: NfseJson): { excess: Cents; paid: ContasJson[] } {
  const withheld = toCents(note.impostos?.valorRetido);
  if (note.situacao !== "SITUACAO_AUTORIZADA" || withheld <= 0) return { excess: 0, paid: [] };
  return context.transaction(() => {
    const all = titlesFor(context, note);
    const own = all.flatMap(({ pagamentos = [] }) =>
      pagamentos.filter((payment) => payment.id === keyOf(note) && isBooked(payment)),
    );
    const left = withheld - own.reduce((sum, { valorDesconto }) => sum + toCents(valorDesconto), 0);
    const open = all.filter(
      ({ situacao, valorAberto, pagamentos = [] }) =>
        situacao === "PENDENTE" && toCents(valorAberto) > 0 && !pagamentos.some(({ id }) => id === keyOf(note)),
    );
    const owed = open.reduce((sum, { valorAberto }) => sum + toCents(valorAberto), 0);
    const shares = share(
      Math.max(0, Math.min(left, owed)),
      open.map(({ valorAberto }) => fromCents(toCents(valorAberto))),
    );
    open.forEach((title, place) => {
      if (shares[place] > 0)
        followSale(
          context,
          lowerPayable(context, title.id!, {
            id: keyOf(note),
            amount: shares[place],
            reason: `Impostos retidos, NFS-e ${note.numero}`,
          }),
        );
    });
    const paid = all.filter(({ situacao, baixadoSistema }) => situacao === "QUITADO" && !baixadoSistema);
    // The taxes may have been left out of the payment already.
    const letOff = paid
      .flatMap(({ pagamentos = [] }) =>
        pagamentos.filter((payment) => !payment.id?.startsWith(KEY) && isBooked(payment)),
      )
      .reduce((sum, { valorDesconto }) => sum + toCents(valorDesconto), 0);
    const hasPaid = paid.length > 0 || isPaidAtSight(context, note);
    return { excess: hasPaid ? Math.max(0, left - owed - letOff) : 0, paid };
  });
}

/** Adds a remark to the note on the amount to refund, if it has none yet. */
function withExcess(context: Context, note: NfseJson): NfseJson | undefined {
  const { excess, paid } = lowerDebts(context, note);
  if (!excess) return undefined;
  const numbers = paid.map(({ numero }) => numero).join(", ");
  const what = paid.length ? `${paid.length === 1 ? "a conta" : "as contas"} nº ${numbers}` : "a venda";
  const text = `O cliente já pagou ${what} sem o desconto dos impostos retidos, que ele mesmo recolhe. Devolva a ele ${formataDinheiro(fromCents(excess))}, ou deixe esse valor em uma carta de crédito.`;
  return note.eventos?.some(({ descricao }) => descricao === text) ? undefined : told(context, note, text);
}

afterDecision((context, note) => {
  try {
    return withExcess(context, note);
  } catch (error) {
    // The note stays authorised; a remark says what could not be done.
    if (!(error instanceof Refusal)) throw error;
    return told(context, note, `Os impostos retidos não foram abatidos da conta do cliente: ${error.message}`);
  }
});

followCancellations((context, note) => {
  const raised = titlesFor(context, note).flatMap((title) => {
    const own = title.pagamentos?.find((payment) => payment.id === keyOf(note) && isBooked(payment));
    if (!own) return [];
    const owed = raisePayable(context, title.id!, own.id!, `NFS-e ${note.numero} sem efeito`);
    return owed.id === title.id ? [] : [{ numero: owed.numero, cents: toCents(own.valorDesconto) }];
  });
  if (!raised.length) return undefined;
  const numbers = [...new Set(raised.map(({ numero }) => numero))];
  const sum = raised.reduce((total, { cents }) => total + cents, 0);
  return told(
    context,
    note,
    `O cliente volta a dever ${formataDinheiro(fromCents(sum))} de impostos que esta nota retinha. A dívida dele já fazia parte de outra: ${numbers.length === 1 ? "a conta" : "as contas"} nº ${numbers.join(", ")} agora ${numbers.length === 1 ? "cobra" : "cobram"} também esse valor.`,
  );
});

/** Handles payments that are added after the note was issued. */
joinSales("withheldTaxes", {
  after: ["payments"],
  paid: (context, order, payment) => {
    if (!isEffective(payment)) return;
    for (const { id } of serviceNotesOn(order)) {
      const note = notes(context).find(id);
      const next = note && withExcess(context, note);
      if (next) keepNote(context, next);
    }
  },
});
