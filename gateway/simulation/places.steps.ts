import type { CorrecaoMovimentoJson, EfetivarResponseJson } from "#schema/correcaomovimento/correcao_movimento_pb.js";
import { inDepot } from "./places.ts";
import { isMissed } from "./sales.ts";
import { step } from "./story.ts";
import { DEPOT, productIds, products, SHELF, type ProductId } from "./town.ts";

/** What is moved to another place is taken off the entries with which it had come. */
export const moveGoods = step<{ product: ProductId; quantity: number; isBack: boolean }>({
  weight: 3,
  draw: (choice, town) => {
    // What a count has missed and is moved now had lain there all the time.
    const product = choice.one(productIds.filter((id) => !isMissed(town, id)));
    const there = inDepot(town).get(product) ?? 0;
    const isBack = there > 0 && choice.one([false, true]);
    return { product, isBack, quantity: choice.number(1, isBack ? there : 20) };
  },
  says: ({ product, quantity, isBack }) =>
    `Ana brings ${quantity} ${products[product].unit} of ${products[product].name} ${isBack ? "back from" : "to"} the depot.`,
  take: async ({ product, quantity, isBack }, town) => {
    const [from, to] = isBack ? [DEPOT, SHELF] : [SHELF, DEPOT];
    const save = async (verb: string, path: string, correcaoMovimento: CorrecaoMovimentoJson) =>
      (
        await town.call<{ correcaoMovimento: CorrecaoMovimentoJson }>("Ana", verb, `/correcao-movimento${path}`, {
          correcaoMovimento,
        })
      ).correcaoMovimento;
    const found = await save("POST", "", {
      motivo: "Falta de espaço",
      produtoOrigemId: product,
      produtoDestinoId: product,
      estoqueOrigemId: from,
      estoqueDestinoId: to,
      tipoMovimento: [{ nome: "ENTRADA" }],
    });
    let left = quantity;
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
    if (status !== "OK") throw new Error(`The goods can't be moved: ${message}`);
    const known = inDepot(town);
    known.set(product, (known.get(product) ?? 0) + (isBack ? -quantity : quantity));
  },
});
