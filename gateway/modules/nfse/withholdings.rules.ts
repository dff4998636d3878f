/** What the customer pays to the tax office in the company's place, he does not owe the company: the titles of the sale say so. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { fromCents, share, toCents } from "../../../src/core/money/money.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { ordersOf } from "../nfe/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { orders } from "../orders/shared/orders.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { isBooked } from "../titles/shared/debt.ts";
import { followSale } from "../titles/shared/receivables.ts";
import { cancelPayment, lowerPayable } from "../titles/shared/titles.ts";
import { followCancellations } from "./shared/cancellation.ts";
import { afterDecision } from "./shared/emission.ts";
import { noteEvent, notes } from "./shared/notes.ts";

const keyOf = ({ id = "" }: NfseJson) => `nfse-${id}`;
const titlesFor = (context: Context, note: NfseJson) =>
  ordersOf(note).flatMap((id) => {
    const order = orders(context).find(id);
    return order ? debtsOfSale(context, order) : [];
  });

/** Once for each note, whether it or the debt was there first. A sale that was paid in full at sight has nothing left to lower. */
function lowerDebts(context: Context, note: NfseJson): void {
  const withheld = toCents(note.impostos?.valorRetido);
  if (note.situacao !== "SITUACAO_AUTORIZADA" || withheld <= 0) return;
  context.transaction(() => {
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
  });
}

afterDecision((context, note) => {
  try {
    lowerDebts(context, note);
    return undefined;
  } catch (error) {
    // What the city hall has decided stays: the note tells of what did not follow.
    if (!(error instanceof Refusal)) throw error;
    return {
      ...note,
      eventos: [
        ...(note.eventos ?? []),
        noteEvent(
          context,
          "TIPO_EVENTO_NFSE_NAO_ESPECIFICADO",
          "",
          `Os impostos retidos não foram abatidos da conta do cliente: ${error.message}`,
        ),
      ],
    };
  }
});

followCancellations((context, note) => {
  for (const { id = "", pagamentos = [] } of titlesFor(context, note)) {
    const own = pagamentos.find((payment) => payment.id === keyOf(note) && payment.situacao !== "CANCELADO");
    if (own) followSale(context, cancelPayment(context, id, own.id!, `NFS-e ${note.numero} sem efeito`));
  }
});

/** A sale that gets its note before somebody says how it is paid. */
joinSales("withheldTaxes", {
  after: ["payments"],
  paid: (context, order, payment) => {
    const note = order.nfseId && isEffective(payment) ? notes(context).find(order.nfseId) : undefined;
    if (note) lowerDebts(context, note);
  },
});
