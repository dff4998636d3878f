/** Somebody who is new wants to buy on credit: at the till that needs a colleague's word. */
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { newId } from "../core/records.ts";
import { priceOf, type Line } from "./paper.ts";
import { drawLine, linesText, shareOf, typedPrice } from "./sales.ts";
import { step } from "./story.ts";
import { COMPANY, NEWCOMER, type Sale, type Seller } from "./town.ts";

/**
 * The new customer's sale is paid on credit only after Ana's consent, and the step itself fails if
 * the system lets it through earlier. Paper entries come last, once the payment has been accepted,
 * so a call that fails leaves no debt, goods or commission behind.
 */
export const askForCredit = step<{ by: Seller; line: Line; isGranted: boolean }>({
  weight: 2,
  // Until somebody has signed for credit there is no seller to choose from.
  draw: (choice, town) => ({
    // He has seen that others do so.
    by: choice.one(town.signed.length ? ["Bruna", "Lia"] : []),
    line: drawLine(choice, town),
    isGranted: choice.one([true, false]),
  }),
  says: ({ by, line, isGranted }) =>
    `Somebody new buys ${linesText([line])} from ${by}, on credit${isGranted ? ", with Ana's consent" : "; Ana refuses, and he pays by Pix"}.`,
  take: async ({ by, line, isGranted }, town) => {
    const { person } = await town.call<{ person: PersonJson }>(by, "POST", "/pessoas", { person: { name: NEWCOMER } });
    const produtos = [{ produtoId: line.product, quantidade: line.quantity, ...typedPrice(town, line) }];
    const { pedido } = await town.call<{ pedido: PedidoJson }>(by, "POST", "/pedidos", {
      pedido: { tipo: "ped", pessoa: { id: person.id, nome: NEWCOMER }, produtos },
    });
    const price = priceOf([line]);
    const pay = (formaPagamentoId: string) =>
      town.call(by, "POST", `/pedidos/${pedido.id}/payments`, {
        payments: [{ id: newId(), formaPagamentoId, valorPago: price / 100 }],
      });
    // `tries` tells whether the call went through; here it must not, as no approval exists yet.
    if (await town.tries(pay("credit"))) throw new Error("Nobody was asked for it.");
    // The request names the person, not the sale, since it is his credit that is decided.
    const { approval } = await town.call<{ approval: ApprovalJson }>(by, "POST", "/approvals", {
      approval: { type: "cadastros.pessoa.credito", recordId: person.id, text: "É vizinho", scope: {} },
    });
    await town.call("Ana", "POST", `/approvals/${approval.id}/decide`, { approved: isGranted });
    // A refusal must leave the till as closed to credit as before. With consent the second try is
    // skipped, or the sale would be paid twice.
    if (!isGranted && (await town.tries(pay("credit")))) throw new Error("Ana has refused it.");
    await pay(isGranted ? "credit" : "pix");
    const sale: Sale = { id: pedido.id!, customer: "stranger", seller: by, lines: [line] };
    town.paper.owe(NEWCOMER, COMPANY, price, "goods", sale);
    town.paper.carry("shop", NEWCOMER, line.product, line.quantity, sale);
    town.paper.owe(COMPANY, by, shareOf(sale), "commission", sale);
    // Credit leaves a signed slip with the seller and the debt open; Pix settles the debt at once.
    if (isGranted) town.signed.push({ by, cents: price, sale });
    else town.paper.pay(NEWCOMER, "bank", price, by, sale);
  },
});
