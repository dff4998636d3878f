/*
 * Issues, cancels, prints, replaces and copies fiscal notes, and records what has to follow.
 * `issue` makes one note of one or more sales and keeps its expected total in `town.noted`. Its
 * callers then link the id to the sales in `town.notes` or `town.receipts`, which decide what
 * other steps may draw. Taxes owed and the goods of a copy wait in `town.onceAnswered`, because
 * they depend on a valid note.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { copies, replaced, streetOn, streets } from "./notes.ts";
import { priceOf, reais, TAXES } from "./paper.ts";
import { endNote, isClosed, keptLines, saleText, taxesOf } from "./sales.ts";
import { NotNow, step } from "./story.ts";
import { COMPANY, customers, type Sale, type Town } from "./town.ts";

/**
 * Returns the id of the new note. All sales given must be of one customer, since the street is
 * looked up for the first one only.
 */
const issue = async (town: Town, sales: readonly Sale[], tipo: "nfe" | "nfce"): Promise<string> => {
  // Read before the call, so the expected total rests on what the customer had kept at that
  // moment.
  const kept = sales.flatMap((sale) => keptLines(town, sale));
  const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos/gera-nf", {
    ids: sales.map(({ id }) => id),
    tipo,
  });
  const id = pedido[`${tipo}Id`]!;
  // Only an NF-e adds taxes to the price: goods of 10000 cents with 500 of taxes and 1500 of
  // freight make 12000, and an NFC-e of the same sale 11500.
  const taxes = tipo === "nfe" ? taxesOf(kept) : 0;
  const street = streets(town).get(sales[0]!.customer);
  // Kept for the sentence on addresses, and only if a street is recorded for this customer.
  if (street && tipo === "nfe") streetOn(town).set(id, street);
  const freight = sales.reduce((sum, sale) => sum + (sale.sentTo?.freight ?? 0), 0);
  town.noted.set(id, { kind: tipo, cents: priceOf(kept) + taxes + freight, at: Date.now() });
  return id;
};
/** What valid notes add is owed. */
function oweTaxes(town: Town, sale: Sale): void {
  // Worked out at once though booked later, so goods that come back in between do not change the
  // sum.
  const taxes = taxesOf(keptLines(town, sale));
  town.onceAnswered(() => {
    if (!taxes) return;
    town.paper.owe(sale.customer, COMPANY, taxes, TAXES, sale);
    town.tell(`The NF-e of ${saleText(town, sale)} adds ${reais(taxes)} of taxes.`);
    // Who had paid before could not know.
    town.settled.delete(sale);
  });
}
const withNote = (town: Town) => town.sales.filter((sale) => town.notes.has(sale));

export const issueNote = step<{ sale: Sale }>({
  weight: 5,
  draw: (choice, town) => ({
    sale: choice.one(town.sales.filter((sale) => sale.customer !== "stranger" && !town.notes.has(sale))),
  }),
  says: ({ sale }, town) => `Ana issues the NF-e of ${saleText(town, sale)}.`,
  take: async ({ sale }, town) => {
    town.notes.set(sale, await issue(town, [sale], "nfe"));
    oweTaxes(town, sale);
  },
});

/** Two sales to one customer get one note. */
export const issueJointNote = step<{ first: Sale; second: Sale }>({
  weight: 3,
  draw: (choice, town) => {
    // This draw already leaves out strangers and sales with a note, and the second sale has the
    // same customer.
    const { sale: first } = issueNote.draw(choice, town);
    // A note names one place to which its goods go, and spreads freight over all of them.
    const others = town.sales.filter(
      (sale) => sale !== first && sale.customer === first.customer && !sale.sentTo === !first.sentTo,
    );
    return { first, second: choice.one(others.filter((sale) => !town.notes.has(sale))) };
  },
  says: ({ first, second }, town) => `Ana issues one NF-e for ${saleText(town, first)} and ${saleText(town, second)}.`,
  take: async ({ first, second }, town) => {
    const id = await issue(town, [first, second], "nfe");
    // It bears nothing of a sale that came back.
    for (const sale of [first, second].filter((one) => keptLines(town, one).length)) {
      // The same id under both sales is how other code recognises a joint note.
      town.notes.set(sale, id);
      oweTaxes(town, sale);
    }
  },
});

export const cancelNote = step<{ sale: Sale }>({
  weight: 4,
  // While the authority is silent the choice is left empty, so no note is cancelled then.
  draw: (choice, town) => ({ sale: choice.one(town.isSilent ? [] : withNote(town)) }),
  says: ({ sale }, town) => `Ana cancels the NF-e of ${saleText(town, sale)}.`,
  take: async ({ sale }, town) => {
    await town.call("Ana", "POST", `/nfe/${town.notes.get(sale)}/cancelar`, {
      motivoCancelamento: "Endereço errado na nota",
    });
    endNote(town, sale);
  },
});

/** The note for consumers, which the till prints by itself. */
export const printReceipt = step<{ sale: Sale }>({
  weight: 5,
  // A sale gets a receipt only when it is closed and has neither sort of note yet.
  draw: (choice, town) => ({
    sale: choice.one(
      town.sales.filter((sale) => isClosed(town, sale) && !town.notes.has(sale) && !town.receipts.has(sale)),
    ),
  }),
  says: ({ sale }, town) => `The till prints the NFC-e of ${saleText(town, sale)}.`,
  take: async ({ sale }, town) => {
    town.receipts.set(sale, await issue(town, [sale], "nfce"));
  },
});

export const silence = step<object>({
  weight: 1,
  draw: () => ({}),
  says: () => "The fiscal authority takes what it gets, but until the evening none of its answers arrives.",
  take: async (_, town) => town.authorityIs("silent"),
});

/** The authority finds something wrong, which is mended at once. */
export const issueRefusedNote = step<{ sale: Sale }>({
  weight: 1,
  draw: (choice, town) => issueNote.draw(choice, town),
  says: ({ sale }, town) => `The authority refuses the NF-e of ${saleText(town, sale)}, and Ana issues it again.`,
  take: async ({ sale }, town) => {
    // A refusal is an answer, and the reset below would end the silence before the evening.
    if (town.isSilent) throw new NotNow();
    town.authorityIs("refusing");
    try {
      // Here success is the error: the refusal has to reach Ana as a failed call.
      if (await town.tries(town.call("Ana", "POST", "/pedidos/gera-nf", { ids: [sale.id], tipo: "nfe" })))
        throw new Error("The authority has refused the note, and nobody says so.");
    } finally {
      // Reset even when the check throws, or the notes of later steps would be refused as well.
      town.authorityIs("ok");
    }
    // The second try records the note, its total and its taxes; the refused one has left none of
    // these.
    await issueNote.take({ sale }, town);
  },
});

/** A customer wants a full note for what he has a consumer note of. */
export const replaceReceipt = step<{ sale: Sale }>({
  weight: 2,
  draw: (choice, town) => ({
    sale: choice.one([...town.receipts].filter(([, id]) => !replaced(town).has(id)).map(([sale]) => sale)),
  }),
  says: ({ sale }, town) => `Ana replaces the NFC-e of ${saleText(town, sale)} by an NF-e.`,
  take: async ({ sale }, town) => {
    const receipt = town.receipts.get(sale)!;
    // The new note needs the tax number of a person. A stranger is not among the customers, so
    // Rita's is used for him.
    const { nfe } = await town.call<{ nfe: NfeJson }>("Ana", "POST", "/nfce/reimpressao", {
      ids: [receipt],
      pessoaCpfCnpj: customers[sale.customer === "stranger" ? "Rita" : sale.customer].cpfCnpj,
    });
    await town.call("Ana", "POST", `/nfe/${nfe.id}/emitir`);
    // The NF-e must show the receipt's total, with no taxes added, so only the kind changes.
    town.noted.set(nfe.id!, { ...town.noted.get(receipt)!, kind: "nfe" });
    // The receipt stays in `town.receipts`. This mark keeps it from being replaced twice and lets
    // `notesOfSales` expect one more note.
    replaced(town).add(receipt);
  },
});

/** The same goods leave once more, with a copy of their note and without a sale. */
export const copyNote = step<{ sale: Sale }>({
  weight: 2,
  draw: (choice, town) => {
    // True if no other sale shares the note. A copy repeats the whole note, so one that covers two
    // sales is not drawn, nor one whose goods came back.
    const isAlone = (sale: Sale) =>
      withNote(town).filter((one) => town.notes.get(one) === town.notes.get(sale)).length < 2;
    return { sale: choice.one(withNote(town).filter((sale) => isAlone(sale) && !town.returns.has(sale))) };
  },
  says: ({ sale }, town) => `Ana copies the NF-e of ${saleText(town, sale)}, and issues the copy.`,
  take: async ({ sale }, town) => {
    const { nfe } = await town.call<{ nfe: NfeJson }>("Ana", "POST", `/nfe/${town.notes.get(sale)}/duplicar`);
    await town.call("Ana", "POST", `/nfe/${nfe.id}/emitir`);
    // The copy must show the same total as its original, but counts from now.
    town.noted.set(nfe.id!, { ...town.noted.get(town.notes.get(sale)!)!, at: Date.now() });
    copies(town).add(nfe.id!);
    // They leave with a valid note alone.
    town.onceAnswered(() => {
      // All lines of the sale leave the shop again, and no debt is written for them.
      for (const { product, quantity } of sale.lines) town.paper.carry("shop", "second place", product, quantity);
    });
  },
});
