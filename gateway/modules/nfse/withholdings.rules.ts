/** What the customer pays to the tax office in the company's place, he does not owe the company: the titles of the sale say so. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { fromCents, share, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { ordersOf } from "../nfe/shared/orders.ts";
import { SALE } from "../orders/shared/saleTitles.ts";
import { followSale } from "../titles/shared/receivables.ts";
import { cancelPayment, lowerPayable, titlesOf } from "../titles/shared/titles.ts";
import { followCancellations } from "./shared/cancellation.ts";
import { afterDecision } from "./shared/emission.ts";
import { noteEvent } from "./shared/notes.ts";

const keyOf = ({ id = "" }: NfseJson) => `nfse-${id}`;
const titlesFor = (context: Context, note: NfseJson) =>
  ordersOf(note)
    .flatMap((id) => titlesOf(context, SALE, id))
    .filter(({ tipo }) => tipo === "rec");

afterDecision((context, note) => {
  const withheld = toCents(note.impostos?.valorRetido);
  if (note.situacao !== "SITUACAO_AUTORIZADA" || withheld <= 0) return undefined;
  try {
    context.transaction(() => {
      const open = titlesFor(context, note).filter(
        ({ situacao, valorAberto }) => situacao === "PENDENTE" && toCents(valorAberto) > 0,
      );
      const owed = open.reduce((sum, { valorAberto }) => sum + toCents(valorAberto), 0);
      // A sale that was paid in full at sight has nothing left to lower.
      const shares = share(
        Math.min(withheld, owed),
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
