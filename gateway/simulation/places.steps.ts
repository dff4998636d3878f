/*
 * Opens rooms for goods and brings goods from the shelf to them and back. Both steps share the
 * list of places, which says how much of each product was brought where, and which limits what can
 * be brought back. A move takes three calls in a fixed order: one creates the correction, one says
 * how much of each entry is moved, and one carries it out. The list changes only after that, and
 * the paper gets no line.
 */
import type { EstoqueJson } from "#schema/estoque/estoque_pb.js";
import type { CorrecaoMovimentoJson, EfetivarResponseJson } from "#schema/correcaomovimento/correcao_movimento_pb.js";
import { places, type Place } from "./places.ts";
import { isMissed } from "./sales.ts";
import { step } from "./story.ts";
import { productIds, products, SHELF, type ProductId } from "./town.ts";

export const openPlace = step<{ name: string }>({
  weight: 1,
  // The depot is the first place, so rooms are numbered from 1: with two places open the next is
  // “room 2”. From four places on the list is empty, and there is no room to choose.
  draw: (choice, town) => ({ name: `room ${choice.one(places(town).length < 4 ? [places(town).length] : [])}` }),
  says: ({ name }) => `Ana opens ${name} for goods.`,
  take: async ({ name }, town) => {
    const { estoque } = await town.call<{ estoque: EstoqueJson }>("Ana", "POST", "/estoques", {
      estoque: { nome: name },
    });
    places(town).push({ id: estoque.id!, name, goods: new Map() });
  },
});

/** What is moved to another place is taken off the entries with which it had come. */
export const moveGoods = step<{ product: ProductId; place: Place; quantity: number; isBack: boolean }>({
  weight: 3,
  draw: (choice, town) => {
    // What a count has missed and is moved now had lain there all the time.
    const product = choice.one(productIds.filter((id) => !isMissed(town, id)));
    const place = choice.one(places(town).toReversed());
    const there = place.goods.get(product) ?? 0;
    // Goods can come back only from a place that has some, and no more than lie there: with 7 in
    // the room the upper limit is 7, on the way there it is 20.
    const isBack = there > 0 && choice.one([false, true]);
    return { product, place, isBack, quantity: choice.number(1, isBack ? there : 20) };
  },
  says: ({ product, place, quantity, isBack }) =>
    `Ana brings ${quantity} ${products[product].unit} of ${products[product].name} ${isBack ? "back from" : "to"} ${place.name}.`,
  take: async ({ product, place, quantity, isBack }, town) => {
    const [from, to] = isBack ? [place.id, SHELF] : [SHELF, place.id];
    const save = async (verb: string, path: string, correcaoMovimento: CorrecaoMovimentoJson) =>
      (
        await town.call<{ correcaoMovimento: CorrecaoMovimentoJson }>("Ana", verb, `/correcao-movimento${path}`, {
          correcaoMovimento,
        })
      ).correcaoMovimento;
    // The answer to this call lists the entries from which the goods can be taken; the next call
    // needs them and the id.
    const found = await save("POST", "", {
      motivo: "Falta de espaço",
      produtoOrigemId: product,
      produtoDestinoId: product,
      estoqueOrigemId: from,
      estoqueDestinoId: to,
      tipoMovimento: [{ nome: "ENTRADA" }],
    });
    let left = quantity;
    // The oldest entries are used up first. To move 15 out of entries with 10, 4 and 8, they give
    // 10, 4 and 1; entries after that stay in the list with 0.
    const alteracoes = (found.alteracoes ?? [])
      .toSorted((a, b) => a.createdAt!.localeCompare(b.createdAt!))
      .map((entry) => {
        const quantidade = Math.min(left, entry.quantidade!);
        left -= quantidade;
        return { ...entry, quantidade };
      });
    await save("PUT", `/${found.id}`, { ...found, alteracoes });
    const { status, message } = await town.call<EfetivarResponseJson>(
      "Ana",
      "POST",
      `/correcao-movimento/${found.id}/efetivar`,
    );
    // A refusal can come as an ordinary answer with another status, so it has to be looked at
    // before the goods are counted in their new place.
    if (status !== "OK") throw new Error(`The goods can't be moved: ${message}`);
    place.goods.set(product, (place.goods.get(product) ?? 0) + (isBack ? -quantity : quantity));
  },
});
