import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { priceOf, reais, type Line } from "./paper.ts";
import { linesText, readSale, saleText, shareOf, taxesOf } from "./sales.ts";
import { step } from "./story.ts";
import { COMPANY, type Colleague, type Sale } from "./town.ts";

interface Return {
  sale: Sale;
  /** The lines that come back whole. */
  places: number[];
  by: Colleague;
  as: "letter" | "cash";
  /** Whether the company issues its note for them. */
  withNote?: boolean;
}
const linesOf = ({ sale, places }: Return): Line[] => places.map((place) => sale.lines[place]!);

export const takeBack = step<Return>({
  weight: 2,
  draw: (choice, town) => {
    const sale = choice.one([...town.closed].filter((one) => one.customer !== "stranger" && !town.returns.has(one)));
    const places = choice.one([sale.lines.map((_, place) => place), [0]]);
    const by = choice.one(["Bruna", "Lia"] as const);
    // Nobody hands out more than lies in her drawer.
    const hasCash = town.paper.lies(`drawer ${by}`) >= priceOf(sale.lines) + taxesOf(sale.lines);
    return {
      sale,
      places,
      by,
      as: choice.one(hasCash ? ["letter", "cash"] : ["letter"]),
      withNote: town.notes.has(sale),
    };
  },
  says: (facts, town) => {
    const { sale, as, withNote, by } = facts;
    const what = `${sale.customer} brings back ${linesText(linesOf(facts))} of ${saleText(town, sale)}`;
    return `${what}. ${by} finishes the return ${as === "letter" ? "with a letter" : "with cash"}${withNote ? " and its note" : ""}.`;
  },
  take: async (facts, town) => {
    const { sale, places, by, as, withNote } = facts;
    const lines = linesOf(facts);
    const { produtos = [] } = await readSale(town, sale);
    const itens = places.map((place) => ({
      vendaItemId: produtos[place]!.id,
      quantidade: lines[places.indexOf(place)]!.quantity,
    }));
    const { devolucao } = await town.call<{ devolucao: DevolucaoJson }>(by, "POST", "/devolucao/gera-from-pedido", {
      pedidoId: sale.id,
      itens,
    });
    await town.call(by, "POST", `/devolucao/${devolucao.id}/finaliza`, {
      gerarCartaCredito: as === "letter",
      devolverDinheiro: as === "cash",
    });
    const value = priceOf(lines) + (town.notes.has(sale) ? taxesOf(lines) : 0);
    town.returns.add(sale);
    town.paper.owe(sale.customer, COMPANY, -value, "goods that came back", sale);
    for (const { product, quantity } of lines) town.paper.carry(sale.customer, "shop", product, quantity, sale);
    if (sale.seller)
      town.paper.owe(COMPANY, sale.seller, -shareOf(sale.seller, lines), "commission of goods that came back", sale);
    if (as === "cash") {
      const cash = Math.max(0, -town.paper.owes(sale.customer, sale));
      town.paper.pay(`drawer ${by}`, sale.customer, cash, by, sale);
      town.tell(`${by} hands out ${reais(cash)}.`);
    }
    if (withNote) {
      await town.call("Ana", "POST", `/devolucao/${devolucao.id}/nfe`);
      town.returnNotes.push(value);
    }
  },
});
