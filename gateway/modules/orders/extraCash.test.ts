/*
 * Feeds ExtraCash made-up weeks at the till and checks whom its lines name and with what amounts.
 * told plays six weeks in which two cashiers work alike until Ivo starts to keep money in one way;
 * the later tests build weeks of their own, one set that must stay silent and one in which a few
 * sales suffice. Sales go in through add and lines closes the week. Weeks have to run in order, as
 * each is held against those before it.
 */
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { openShop } from "../../gainsShop.ts";
import { postMovement } from "../cash/shared/movements.ts";
import { ExtraCash } from "./extraCash.ts";

const { shop, boss, hire, note } = await openShop();
afterAll(() => shop.close());
afterEach(() => void vi.useRealTimers());

const WEEK = 7 * 86_400_000;
const cashiers = ["Ana", "Ivo"].map((name) => hire(name, "cashier"));

/** Each week both take back twelve shirts of 120, for which customers take trousers and pay 60 more; Ivo does otherwise from the fourth on. */
function told(
  start: number,
  ivo:
    | "honest"
    | "keeps differences"
    | "keeps refunds"
    | "keeps fees"
    | "keeps service"
    | "keeps goods"
    | "keeps returns"
    | "keeps discounts"
    | "keeps dear goods",
): string[] {
  const lines: string[] = [];
  for (let week = 0; week < 6; week++) {
    const [from, until] = [week, week + 1].map((one) => start + one * WEEK) as [number, number];
    vi.useFakeTimers({ toFake: ["Date"], now: from });
    // Exchanges are remembered here and added further down, because the ExtraCash that takes them
    // can only be made once the week's records are stored.
    const isPaid: [userId: string, difference: number][] = [];
    for (const who of cashiers)
      for (let shirt = 0; shirt < 12; shirt++) {
        // Weeks count from 0, so three honest ones come first, the fewest that costsMore accepts
        // as a past.
        const does = who === cashiers[1] && week > 2 ? ivo : "honest";
        const [userId, key] = [who.user.id!, `${start} ${week} ${who.user.id} ${shirt}`];
        if (does === "keeps refunds") {
          const refund = { source: "DEVOLUCAO", sourceId: key, key, tipoPagamento: "DINHEIRO", descricao: "" } as const;
          // In cents, and negative because the money leaves the till. No letter is created, so the
          // return shows up as a cash refund alone.
          postMovement(who, { amount: -120_00, ...refund });
        } else {
          boss.records(CartaCreditoSchema).create({ origem: "DEVOLUCAO", origemId: key, valor: 120, userId });
          isPaid.push([userId, does === "keeps differences" ? 0 : 60]);
        }
      }
    // Resellers give back a tenth of what they had on account, and pay the rest in cash.
    for (const who of cashiers)
      for (let one = 0; one < 6; one++) {
        // Six accounts with 100 returned make 600 a week; with 300 they make 1.800, and the cash
        // paid on them shrinks to match.
        const valorDesconto = who === cashiers[1] && week > 2 && ivo === "keeps returns" ? 300 : 100;
        const paid = { id: "1", userId: who.user.id, tipoPagamento: "DINHEIRO", valor: 1000 - valorDesconto };
        const pagamentos = [{ id: "devolucao-1:1", valorDesconto }, paid].map(
          (payment) => ({ ...payment, situacao: "EFETIVADO" }) as const,
        );
        const title = { tipo: "rec", origem: "PEDIDO", situacao: "QUITADO", valor: 1000, pagamentos } as const;
        boss.records(ContasSchema).create({ ...title, dataHoraQuitacao: new Date(from).toISOString() });
      }
    vi.setSystemTime(until);
    const nameOf = (id = "") => boss.users.find(id)?.name ?? "";
    // The constructor reads letters, refunds and settled accounts at once, so it has to come after
    // they are stored.
    const extra = new ExtraCash(boss, nameOf, new Date(from).toISOString(), new Date(until).toISOString());
    for (const [userId, difference] of isPaid) {
      // The letter alone carries the cashier: a difference is put down to whoever took the letter,
      // not to whoever is named on the cash.
      const letter = { userId, tipoPagamento: "CARTA CREDITO", situacao: "EFETIVADO", valorPago: 120 };
      const cash = { id: "cash", tipoPagamento: "DINHEIRO", situacao: "EFETIVADO", valorPago: difference };
      extra.add({ valorTotal: 120 + difference, pagamentos: [letter, cash] });
    }
    for (const who of cashiers)
      for (let one = 0; one < 12; one++) {
        // The total stays 60 either way and only the fee vanishes from it: twelve fees of 15 are
        // the 180 a week that go missing.
        const isKept = who === cashiers[1] && week > 2 && ivo === "keeps fees";
        const cash = {
          id: "cash",
          userId: who.user.id,
          tipoPagamento: "DINHEIRO",
          situacao: "EFETIVADO",
          valorPago: 60,
        };
        const delivery = { address: { address: "Rua Curitiba" } };
        extra.add({ valorTotal: 60, valorFrete: isKept ? 0 : 15, delivery, pagamentos: [cash] });
      }
    // He enters tables that pay in cash as if they had stood at the counter.
    for (const who of cashiers)
      for (let table = 0; table < 24; table++) {
        // Odd tables pay in cash and even ones by Pix. The Pix tables show the usual rate, 30 on
        // 300, and at that rate his twelve cash tables lack 12 × 30 = 360.
        const isKept = who === cashiers[1] && week > 2 && ivo === "keeps service" && table % 2;
        const bill = {
          valorSubtotal: 300,
          valorTotal: 300,
          ...(!isKept && { acrescimoValor: 30, consumptionControl: { number: 4 } }),
        };
        const tipoPagamento = table % 2 ? "DINHEIRO" : "PIX";
        const payment = { id: "1", userId: who.user.id, situacao: "EFETIVADO", valorPago: 300 };
        extra.add({ ...bill, pagamentos: [{ ...payment, tipoPagamento }] });
      }
    // Of four pieces that customers try at home each they bring back two.
    for (const who of cashiers)
      for (let one = 0; one < 12; one++) {
        // What was asked for stays 240. Honest sales lose 120 of it, his lose 180, so twelve of
        // them make 2.160 in place of 1.440.
        const valorTotal = who === cashiers[1] && week > 2 && ivo === "keeps goods" ? 60 : 120;
        const saiu = { [who.user.id!]: 240 - valorTotal };
        const cash = { id: "cash", userId: who.user.id, tipoPagamento: "DINHEIRO", situacao: "EFETIVADO" } as const;
        extra.add({ valorTotal, totalVisto: { saiu }, pagamentos: [{ ...cash, valorPago: valorTotal }] });
      }
    // From the second week on, one customer in four asks for the discount for cash.
    for (const who of cashiers)
      for (let one = 0; one < 24; one++) {
        const isKept = who === cashiers[1] && week > 4 && ivo === "keeps discounts";
        // Nobody gets the discount in week 0, so its own history starts with week 1. Six of 24
        // sales make 180 a week; all 24 make 720. He starts only in week 5, which leaves four
        // ordinary weeks to compare with.
        const descontoValor = week && (isKept || one % 4 === 0) ? 30 : 0;
        const cash = { id: "cash", userId: who.user.id, tipoPagamento: "DINHEIRO", situacao: "EFETIVADO" } as const;
        const valorPago = 300 - descontoValor;
        const payment = { ...cash, formaPagamentoId: descontoValor ? "off" : "cash", valorPago, descontoValor };
        extra.add({ valorTotal: valorPago, pagamentos: [payment] });
        // What strangers have paid in cash leaves their sales, and he pays the small rest by Pix.
        const isTaken = who === cashiers[1] && week > 4 && ivo === "keeps dear goods";
        const totalVisto = isTaken ? { saiu: { [who.user.id!]: 300 } } : undefined;
        extra.add({ valorTotal: 20, totalVisto, pagamentos: [{ ...cash, tipoPagamento: "PIX", valorPago: 20 }] });
      }
    lines.push(...extra.lines(note));
  }
  // Amounts are formatted with non-breaking spaces; plain ones keep the expected texts below
  // readable.
  return lines.map((line) => line.replaceAll("\u00a0", " "));
}

it("names who suddenly gets no differences for exchanges, gives back cash in place of goods, brings or serves for nothing, takes more out of sales, however they are paid, or off accounts, or gives more discounts for cash", () => {
  const start = Date.now();
  expect(told(start, "honest")).toEqual([]);
  // The runs start twenty weeks apart and last six, so the gap is longer than the ten weeks that
  // lines looks back. One line per run also shows that what goes on unchanged is not told again
  // the week after.
  expect(told(start + 20 * WEEK, "keeps differences")).toEqual([
    "Diferenças de trocas recebidas em dinheiro, por semana: Ivo R$ 0,00 (antes, com tantas devoluções, R$ 720,00)",
  ]);
  expect(told(start + 40 * WEEK, "keeps refunds")).toEqual([
    "Devoluções pagas em dinheiro, por semana: Ivo R$ 1.440,00 (antes, com tantas devoluções, R$ 0,00)",
  ]);
  expect(told(start + 60 * WEEK, "keeps fees")).toEqual([
    "Taxas de entrega recebidas em dinheiro, por semana: Ivo R$ 0,00 (antes, com tantas entregas, R$ 180,00)",
  ]);
  expect(told(start + 80 * WEEK, "keeps goods")).toEqual([
    "Itens tirados de vendas pagas em dinheiro, por semana: Ivo R$ 2.160,00 (antes, com tantas vendas, R$ 1.440,00)",
  ]);
  expect(told(start + 100 * WEEK, "keeps service")).toEqual([
    "Taxas de serviço que faltam em vendas pagas em dinheiro, por semana: Ivo R$ 360,00 (antes, com tantas vendas, R$ 0,00)",
  ]);
  expect(told(start + 120 * WEEK, "keeps returns")).toEqual([
    "Devoluções que baixaram contas pagas em dinheiro, por semana: Ivo R$ 1.800,00 (antes, com tantas contas, R$ 600,00)",
  ]);
  expect(told(start + 140 * WEEK, "keeps discounts")).toEqual([
    "Descontos por pagar em dinheiro, por semana: Ivo R$ 720,00 (antes, com tantas vendas, R$ 180,00)",
  ]);
  // His last week loses 24 × 300 + 12 × 120 = 8.640. The usual sum grows with what was asked for:
  // 25.500 now against 91.680 before, of which 7.200 left, gives 2.002,62. The slight rise at
  // Ana's till adds 3,94.
  expect(told(start + 160 * WEEK, "keeps dear goods")).toEqual([
    "Itens tirados de vendas antes do pagamento, por semana: Ivo R$ 8.640,00 (antes, com tantas vendas, R$ 2.006,56)",
  ]);
});

it("names nobody with whom a few customers have changed their minds about most of a dear purchase", () => {
  const [start, userId] = [Date.now() + 200 * WEEK, cashiers[0]!.user.id!];
  // The number of cash sales in each week. Week 1 has five but no past yet; the dear weeks, 6 and
  // 7, have four and one, fewer than the five that lines wants in the week itself. Ana has no
  // colleague here, so goods gone before payment are not judged either.
  const lines = [0, 5, 2, 1, 0, 2, 4, 1].flatMap((times, week) => {
    const from = start + week * WEEK;
    vi.useFakeTimers({ toFake: ["Date"], now: from + WEEK });
    const extra = new ExtraCash(boss, () => "Ana", new Date(from).toISOString(), new Date(from + WEEK).toISOString());
    for (let one = 0; one < times; one++) {
      const gone = (week < 6 ? 200 : 1100) + 20 * one;
      const cash = { id: "cash", userId, tipoPagamento: "DINHEIRO", situacao: "EFETIVADO", valorPago: 1400 - gone };
      extra.add({ valorTotal: 1400 - gone, totalVisto: { saiu: { [userId]: gone } }, pagamentos: [cash as never] });
    }
    return extra.lines(note);
  });
  expect(lines).toEqual([]);
});

it("names who takes goods out of cash sales, also where these are few beside all that is sold", () => {
  const start = Date.now() + 300 * WEEK;
  const lines = [0, 1, 2, 3, 4, 5].flatMap((week) => {
    const from = start + week * WEEK;
    vi.useFakeTimers({ toFake: ["Date"], now: from + WEEK });
    const nameOf = (id?: string) => ({ ana: "Ana", ivo: "Ivo" })[id!] ?? "";
    const extra = new ExtraCash(boss, nameOf, new Date(from).toISOString(), new Date(from + WEEK).toISOString());
    for (const userId of ["ana", "ivo"]) {
      const pay = (tipoPagamento: string, valorTotal: number, gone = 0) => {
        const payment = { id: "one", userId, tipoPagamento, situacao: "EFETIVADO", valorPago: valorTotal };
        extra.add({ valorTotal, totalVisto: { saiu: { [userId]: gone } }, pagamentos: [payment as never] });
      };
      for (let one = 0; one < 20; one++) pay("PIX", 1500);
      // In the last week 6 × 180 = 1,080 leaves his cash sales. That is under a twentieth of the
      // 31,440 asked for in all, so it passes as usual among all sales and only the look at cash
      // sales alone can name him.
      for (let one = 0; one < 6; one++) pay("DINHEIRO", 60, userId === "ivo" && week > 4 ? 180 : 10);
    }
    return extra.lines(note);
  });
  // Only the start of the line is fixed, as this test is about who is named and for what, not
  // about the amounts.
  expect(lines).toEqual([expect.stringMatching(/^Itens tirados de vendas pagas em dinheiro, por semana: Ivo/)]);
});
